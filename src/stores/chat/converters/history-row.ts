import { anything, count, flag, mapped, oneOf, optional, type ReadBy, record, text } from "#shared/readers.ts";
import { isItemId, isSequence } from "#shared/chat-protocol.ts";
import { plainRecord } from "./wire-items.ts";

const filled = mapped(text(Infinity), (value) => value || undefined);
const itemId = (value: unknown) => (isItemId(value) ? value : undefined);
const positive = mapped(count, (value) => value || undefined);

/** One stored row under its wire names, reduced to what can be trusted. */
export const historyRow = record({
  id: optional(count),
  role: oneOf("user", "assistant", "tool", "system"),
  kind: optional(filled),
  turn_id: optional(filled),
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

  client_msg_id: optional(filled),
  reply_to_item_id: optional(filled),
  attachments: optional(anything),
  media: optional(anything),
  context: optional(anything),
  quotes: optional(anything),

  error: optional(plainRecord),
  status_code: optional(anything),
  chat_attachments: optional(anything),
  todo_list: optional(plainRecord),
  delegation_summary: optional(plainRecord),
  goal_id: optional(filled),
  goal_round: optional(positive),
  activities_truncated: optional(flag),
  persist_degraded: optional(filled),
  persist_truncated_after_fanout_seq: optional(count),

  activity_id: optional(count),
  item_id: optional(itemId),
  item_index: optional((value) => (isSequence(value) ? value : undefined)),
  canonical_omitted: optional(flag),
  call_id: optional(filled),
  name: optional(filled),
  arguments: optional(anything),
  label: optional(filled),
  error_code: optional(filled),
  provider: optional(filled),
  connector_error: optional(anything),
  source: optional(plainRecord),
  display_args: optional(plainRecord),
  display_result: optional(plainRecord),
  subagent: optional(plainRecord),
  context_compaction: optional(plainRecord),
  steer: optional(plainRecord),
});
export type StoredRow = ReadBy<typeof historyRow>;

/** The id of the message or row that a stored row becomes. Rows without one go by their place. */
export function historyIdOf(row: StoredRow, index: number): string {
  return row.id === undefined ? `hist-row-${index}` : `hist-${row.id}`;
}

export const isItemRow = (row: StoredRow): boolean => row.kind !== undefined || row.role === "tool";
