import {
  anything,
  count,
  flag,
  mapped,
  oneOf,
  optional,
  plainRecord,
  type ReadBy,
  type Reader,
  record,
  text,
} from "#shared/readers.ts";
import { itemId } from "#shared/chat-protocol.ts";
import { type CardFields, replyCardsFrom } from "./reply-cards.ts";
import { displayArguments, displayResult, refusalOfService, toolSource } from "./tool-display.ts";

const filled = mapped(text(Infinity), (value) => value || undefined);
const positive = mapped(count, (value) => value || undefined);

const common = record({
  id: optional(count),
  role: oneOf("user", "assistant", "tool", "system"),
  kind: optional(filled),
  turn_id: optional(filled),
  item_id: optional(itemId),
  status: optional(filled),
  visible: optional(flag),
  content: optional(text(Infinity)),
  reasoning: optional(text(Infinity)),
  created_at: optional(anything),
  created_seq: optional(count),
  updated_seq: optional(count),
  last_fanout_seq: optional(count),
  started_at: optional(positive),
  finished_at: optional(positive),
  completed_at: optional(positive),
  turn_completed_at: optional(positive),
  attachments: optional(anything),
  chat_attachments: optional(anything),
  todo_list: optional(plainRecord),
});

/** What only a row for a whole message has. */
const ofMessage = record({
  client_msg_id: optional(filled),
  reply_to_item_id: optional(filled),
  media: optional(anything),
  context: optional(anything),
  quotes: optional(anything),
  error: optional(plainRecord),
  delegation_summary: optional(plainRecord),
  goal_id: optional(filled),
  goal_round: optional(positive),
  activities_truncated: optional(flag),
  persist_degraded: optional(filled),
  persist_truncated_after_fanout_seq: optional(count),
});

/** What only a row for a step of a turn has. */
const ofStep = record({
  activity_id: optional(count),
  item_index: optional(count),
  canonical_omitted: optional(flag),
  call_id: optional(filled),
  name: optional(filled),
  arguments: optional(anything),
  label: optional(filled),
  error_code: optional(filled),
  provider: optional(filled),
  connector_error: optional(refusalOfService),
  source: optional(toolSource),
  display_args: optional(displayArguments),
  display_result: optional(displayResult),
  subagent: optional(plainRecord),
  context_compaction: optional(plainRecord),
  steer: optional(plainRecord),
});

/** One stored row under its wire names, reduced to what can be trusted. */
export type StoredRow = ReadBy<typeof common> &
  ReadBy<typeof ofMessage> &
  ReadBy<typeof ofStep> & { cards?: CardFields };
export const historyRow: Reader<StoredRow> = (value) => {
  const row = common(value);
  if (!row) return undefined;
  if (isItemRow(row)) return Object.assign(row, ofStep(value));
  return Object.assign(row, ofMessage(value), { cards: replyCardsFrom(value) });
};

/**
 * The id of the message or row that a stored row becomes. One without a number goes by what names it in its turn, or
 * else by its place, which is another row's on the next page.
 */
export function historyIdOf(row: StoredRow, index: number): string {
  const { id, turn_id, client_msg_id, activity_id, item_id } = row;
  if (id !== undefined) return `hist-${id}`;
  if (turn_id === undefined) return `hist-row-${index}`;
  return `hist-row-${turn_id}-${client_msg_id ?? activity_id ?? item_id ?? index}`;
}

/** Whether a message of this kind is the report of a scheduled task. */
export const isScheduledReport = (kind: unknown): boolean => typeof kind === "string" && /cron/i.test(kind);

const STEP_KINDS: ReadonlySet<string> = new Set([
  "reasoning",
  "tool",
  "subagent",
  "todo_update",
  "context_compaction",
  "steer",
  "attachment",
]);

/**
 * A step of an agent's turn. Kinds also tell what sort of message a row is: the report of a scheduled task, and a row
 * that names no item and no known step, speak for their turn, so that their text is shown.
 */
export function isItemRow({ role, kind, item_id }: Pick<StoredRow, "role" | "kind" | "item_id">): boolean {
  if (role === "tool") return true;
  if (role === "user" || kind === undefined || isScheduledReport(kind)) return false;
  return item_id !== undefined || STEP_KINDS.has(kind);
}
