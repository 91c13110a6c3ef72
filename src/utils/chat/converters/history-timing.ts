import { validTime } from "#shared/chat-protocol.ts";
import type { Message } from "../timeline/records.ts";
import type { StoredRow } from "./history-row.ts";

type Timing = { startedAt?: number; finishedAt?: number; durationMs?: number };

export function historyActivityTiming({ started_at: startedAt, finished_at: finishedAt }: StoredRow): Timing {
  if (startedAt === undefined) return {};
  if (finishedAt === undefined || finishedAt < startedAt) return { startedAt };
  return { startedAt, finishedAt, durationMs: finishedAt - startedAt };
}

/** Every row may know when its turn ended; start and older ends stand on the rows for the whole turn, without a kind. */
export function historyTurnTiming(
  row: StoredRow,
): Pick<Message, "turnStartedAt" | "turnFinishedAt" | "turnFinishedAtSource"> {
  const { role, kind, item_id, started_at, completed_at, turn_completed_at } = row;
  const speaksForTurn = role !== "tool" && kind === undefined && item_id === undefined;
  return {
    ...(speaksForTurn && started_at !== undefined && { turnStartedAt: started_at }),
    ...(speaksForTurn &&
      completed_at !== undefined && { turnFinishedAt: completed_at, turnFinishedAtSource: "estimated" }),
    ...(turn_completed_at !== undefined && { turnFinishedAt: turn_completed_at, turnFinishedAtSource: "server" }),
  };
}

/** A text that any language reads as the same moment. */
export function historyCreatedAt(value: unknown): string | undefined {
  const time = typeof value === "string" ? Date.parse(value) : value;
  return validTime(time) ? new Date(time).toISOString() : undefined;
}
