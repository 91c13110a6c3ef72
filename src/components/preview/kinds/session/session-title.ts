import { cut } from "#shared/cut.ts";
import { shortDayText } from "#src/utils/moment-text.ts";
import { appendSessionLines, SESSION_LINES_START } from "./session-log.ts";

/** The day has to be seen behind them. */
const LONGEST = 48;
/** What tools put before the first words: their surroundings and their instructions. */
const GIVEN = /^\s*(?:<|# AGENTS\.md)/;

/** What tells a session from others: "shed", "Why does the door stick?", "12 Nov". */
export type SessionTitle = { project: string | undefined; words: string | undefined; day: string | undefined };

/** By the beginning of its log. */
export function sessionTitle(beginning: string, now = Date.now()): SessionTitle | undefined {
  const whole = beginning.slice(0, beginning.lastIndexOf("\n") + 1) || beginning;
  const { status, metadata, messages } = appendSessionLines(SESSION_LINES_START, whole, false);
  if (status !== "session") return undefined;
  const { cwd = "", timestamp = "" } = Object.fromEntries(metadata);
  const project = cwd.split(/[\\/]/).findLast(Boolean);
  const said = messages.find(({ role, text }) => role === "user" && !GIVEN.test(text))?.text.trim();
  const line = said?.split("\n", 1)[0] ?? "";
  const words = line.length > LONGEST ? `${cut(line, LONGEST - 1).trimEnd()}…` : line || undefined;
  const day = shortDayText(timestamp, now) || undefined;
  return words || project ? { project, words, day } : undefined;
}
