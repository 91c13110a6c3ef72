import { validTime } from "#shared/chat-protocol.ts";
import { uiLocale } from "#src/i18n/index.ts";
import type { Message } from "../timeline/records.ts";
import { isItemRow, type StoredRow } from "./history-row.ts";

type Timing = { startedAt?: number; finishedAt?: number; durationMs?: number };

export function historyActivityTiming({ started_at: startedAt, finished_at: finishedAt }: StoredRow): Timing {
  if (startedAt === undefined) return {};
  if (finishedAt === undefined || finishedAt < startedAt) return { startedAt };
  return { startedAt, finishedAt, durationMs: finishedAt - startedAt };
}

/** Every row may know when its turn ended; start and older ends stand on the rows that speak for the whole turn. */
export function historyTurnTiming(
  row: StoredRow,
): Pick<Message, "turnStartedAt" | "turnFinishedAt" | "turnFinishedAtSource"> {
  const { started_at, completed_at, turn_completed_at } = row;
  const speaksForTurn = !isItemRow(row) && row.item_id === undefined;
  return {
    ...(speaksForTurn && started_at !== undefined && { turnStartedAt: started_at }),
    ...(speaksForTurn &&
      completed_at !== undefined && { turnFinishedAt: completed_at, turnFinishedAtSource: "estimated" }),
    ...(turn_completed_at !== undefined && { turnFinishedAt: turn_completed_at, turnFinishedAtSource: "server" }),
  };
}

/** Formatting is dear, and a question mostly has its reply within the minute. */
let last: { language: string; format: Intl.DateTimeFormat; minute: number; text: string } | undefined;

export function historyCreatedAt(value: unknown): string | undefined {
  const time = typeof value === "string" ? Date.parse(value) : value;
  if (!validTime(time)) return undefined;
  const language = uiLocale();
  const minute = Math.floor(time / 60_000);
  if (last?.language === language && last.minute === minute) return last.text;
  const format =
    last?.language === language
      ? last.format
      : new Intl.DateTimeFormat(language, { dateStyle: "medium", timeStyle: "short" });
  last = { language, format, minute, text: format.format(time) };
  return last.text;
}
