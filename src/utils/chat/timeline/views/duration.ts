import { validTime } from "#shared/chat-protocol.ts";
import { t } from "#src/i18n/index.ts";
import type { Message } from "../records.ts";
import { isTerminal } from "../status-rank.ts";
import { itemIdOf, questionOf } from "./rows.ts";

/** When a turn ran, by the clock of its device. */
export type TurnClock = {
  terminal: boolean;
  startedAt?: number | undefined;
  finishedAt?: number | undefined;
  /** How much that clock is ahead of this computer's. */
  clockOffsetMs?: number | undefined;
  /** How long it has waited for answers of the user, which is no work. */
  waitedMs?: number | undefined;
};

/** The clock of a message's turn. It stands still while the agent waits for the user. */
export function turnClockOf(message: Message, replies: readonly Message[] = []): TurnClock {
  const { activities = [], turnStartedAt: startedAt, turnFinishedAt, turnClockOffsetMs: clockOffsetMs } = message;
  const isWaiting = Boolean(message.awaitingApproval ?? message.awaitingClarify);
  const askedAt = isWaiting ? (activities.at(-1)?.finishedAt ?? startedAt) : undefined;
  const answers = new Map(replies.map((reply) => [questionOf(reply), reply]));
  const waitedMs = activities.reduce((sum, question, at) => {
    const { startedAt: begun, finishedAt: asked } = question;
    const answer = answers.get(itemIdOf(question));
    if (!answer || asked === undefined) return sum;
    // Some devices keep the question as a step that lasts until the answer.
    if (question.kind === "tool") return sum + asked - (begun ?? asked);
    const next = activities.slice(at + 1).find(({ startedAt: later = 0 }) => later >= asked);
    // The answer may be on its way, and the clock stands still until it is there.
    if (!next && isWaiting) return sum;
    const wentOnAt = next?.startedAt ?? Date.parse(answer.createdAt) + (clockOffsetMs ?? 0);
    return sum + Math.max(0, wentOnAt - asked || 0);
  }, 0);
  return { terminal: isTerminal(message), startedAt, finishedAt: turnFinishedAt ?? askedAt, clockOffsetMs, waitedMs };
}

export type TurnDuration = { phase: "elapsed" | "worked"; ms?: number };

/** `asOf` is the time on this computer. */
export function turnDurationView(turn: TurnClock, asOf: number): TurnDuration {
  const { terminal, startedAt, finishedAt, waitedMs = 0 } = turn;
  const phase = terminal ? "elapsed" : "worked";
  if (!validTime(startedAt)) return { phase };
  if (validTime(finishedAt)) return { phase, ms: Math.max(0, finishedAt - startedAt - waitedMs) };
  return terminal ? { phase } : { phase, ms: runningElapsedView(startedAt, turn, asOf) };
}

export const runningElapsedView = (
  startedAt: number,
  { clockOffsetMs = 0, waitedMs = 0 }: TurnClock,
  asOf: number,
): number => Math.max(0, asOf + clockOffsetMs - startedAt - waitedMs);

/** The one duration text of the interface: "45s", "1m 5s", "2h 3m". */
export function formatDuration(ms: number): string {
  const seconds = Number.isFinite(ms) && ms > 0 ? Math.round(ms / 1000) : 0;
  const minutes = Math.floor(seconds / 60);
  const parts =
    minutes < 60
      ? [minutes && t("common:time.minutes", { n: minutes }), t("common:time.seconds", { n: seconds % 60 })]
      : [t("common:time.hours", { n: Math.floor(minutes / 60) }), t("common:time.minutes", { n: minutes % 60 })];
  return parts.filter(Boolean).join(" ");
}
