import { validTime } from "#shared/chat-protocol.ts";

/** When a turn ran, by the clock of its device. */
export type TurnClock = {
  terminal: boolean;
  startedAt?: number | undefined;
  finishedAt?: number | undefined;
  /** How much that clock is ahead of this computer's. */
  clockOffsetMs?: number | undefined;
};

export type TurnDuration = { phase: "elapsed" | "worked"; ms?: number };

/** `asOf` is the time on this computer. */
export function turnDurationView(turn: TurnClock, asOf: number): TurnDuration {
  const { terminal, startedAt, finishedAt } = turn;
  const phase = terminal ? "elapsed" : "worked";
  if (!validTime(startedAt)) return { phase };
  if (validTime(finishedAt)) return { phase, ms: Math.max(0, finishedAt - startedAt) };
  return terminal ? { phase } : { phase, ms: runningElapsedView(startedAt, turn, asOf) };
}

export const runningElapsedView = (startedAt: number, { clockOffsetMs = 0 }: TurnClock, asOf: number): number =>
  Math.max(0, asOf + clockOffsetMs - startedAt);

/** The one duration text of the interface: "45s", "1m 5s", "2h 3m". */
export function formatDuration(ms: number): string {
  const seconds = Number.isFinite(ms) && ms > 0 ? Math.round(ms / 1000) : 0;
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}
