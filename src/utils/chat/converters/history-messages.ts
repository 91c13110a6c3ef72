import type { Message } from "../timeline/records.ts";
import { replyFromRows } from "./history-replies.ts";
import { historyIdOf, historyRow, isScheduledReport, type StoredRow } from "./history-row.ts";
import { historyCreatedAt, historyTurnTiming } from "./history-timing.ts";
import { fromWireQuoted, MAX_QUOTES, normalizeQuotedRefs } from "./quotes.ts";
import {
  MESSAGE_ATTACHMENT_LIMIT,
  normalizeChatContext,
  normalizeHistoryAttachments,
  normalizeHistoryMedia,
} from "./stored-parts.ts";

/** A readable row and its place among all rows, which names rows without an id. */
export type PlacedRow = { row: StoredRow; index: number };

/**
 * A page of stored rows as messages: one for each of the user's, one for each turn of the agent with all its rows.
 * Rows that don't hold are left out.
 */
export function toAppMessages(rows: readonly unknown[], offset = 0): Message[] {
  const groups: PlacedRow[][] = [];
  const turns = new Map<string, PlacedRow[]>();
  let open: PlacedRow[] | undefined;
  for (const [at, raw] of rows.entries()) {
    const row = historyRow(raw);
    if (!row || row.role === "system") continue;
    const placed = { row, index: offset + at };
    // The report of a scheduled task needs no turn.
    if (row.role === "user" || (row.turn_id === undefined && isScheduledReport(row.kind))) {
      groups.push([placed]);
      open = undefined;
      continue;
    }
    // Rows of older devices name no turn; they belong to the reply that is being told.
    open = row.turn_id === undefined ? open : turns.get(row.turn_id);
    if (open) {
      open.push(placed);
      continue;
    }
    open = [placed];
    groups.push(open);
    if (row.turn_id !== undefined) turns.set(row.turn_id, open);
  }
  return groups.map((group) => {
    const [first] = group as [PlacedRow];
    return first.row.role === "user" ? questionFromRow(first) : replyFromRows(group);
  });
}

function questionFromRow({ row, index }: PlacedRow): Message {
  const id = historyIdOf(row, index);
  const quoted = Array.isArray(row.quotes) ? row.quotes.slice(0, MAX_QUOTES) : [];
  const quotes = normalizeQuotedRefs(quoted.flatMap((quote) => fromWireQuoted(quote) ?? []));
  const attachments = normalizeHistoryAttachments(row.attachments, MESSAGE_ATTACHMENT_LIMIT);
  const context = normalizeChatContext(row.context);
  const media = normalizeHistoryMedia(row.media);
  return {
    id,
    role: "user",
    content: row.content ?? "",
    createdAt: historyCreatedAt(row.created_at) ?? "",
    historySources: { messageId: id, rowIds: [id] },
    userStatus: "read",
    ...historyTurnTiming(row),
    ...(row.turn_id !== undefined && { turnId: row.turn_id }),
    ...(row.updated_seq !== undefined && { updatedSeq: row.updated_seq }),
    ...(row.visible === false && { visible: false }),
    ...(row.client_msg_id !== undefined && { clientMsgId: row.client_msg_id }),
    ...(row.kind !== undefined && { messageKind: row.kind }),
    ...(row.reply_to_item_id !== undefined && { replyToItemId: row.reply_to_item_id }),
    ...(quotes.length > 0 && { quotes }),
    ...(attachments && { attachments }),
    ...(context && { context }),
    ...(media && { media }),
  };
}
