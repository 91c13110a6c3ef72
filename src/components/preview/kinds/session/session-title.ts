import { uiLocale } from "#src/i18n/index.ts";
import { appendSessionLines, SESSION_LINES_START } from "./session-log.ts";

const LONGEST = 80;
/** What tools put before the first words: their surroundings and their instructions. */
const GIVEN = /^\s*(?:<|# AGENTS\.md)/;

/** "shed · Why does the door stick? · 12 Nov": what tells a session from others, by the beginning of its log. */
export function sessionTitle(beginning: string): string | undefined {
  const whole = beginning.slice(0, beginning.lastIndexOf("\n") + 1) || beginning;
  const { status, metadata, messages } = appendSessionLines(SESSION_LINES_START, whole, false);
  if (status !== "session") return undefined;
  const { cwd = "", timestamp = "" } = Object.fromEntries(metadata);
  const project = cwd.split(/[\\/]/).findLast(Boolean);
  const said = messages.find(({ role, text }) => role === "user" && !GIVEN.test(text))?.text.trim();
  const words = said?.split("\n", 1)[0]?.slice(0, LONGEST);
  const time = Date.parse(timestamp);
  const day = Number.isNaN(time)
    ? undefined
    : new Intl.DateTimeFormat(uiLocale(), { day: "numeric", month: "short" }).format(time);
  return words || project ? [project, words, day].filter(Boolean).join(" · ") : undefined;
}
