import { isSequence } from "#shared/chat-protocol.ts";
import { count, oneOf, optional, plainRecord, record, text } from "#shared/readers.ts";
import { attachmentFromWire } from "../timeline/card-from-wire.ts";
import { rowsOf } from "../timeline/host-rows.ts";
import type { LiveBatch, TurnItem } from "../timeline/batches.ts";
import type { AppActivity, ChatAttachment, Message, TextActivity } from "../timeline/records.ts";
import { sameActivityRow } from "../timeline/row-identity.ts";
import { creditsFailure, tellsOfUsedCredits } from "./history-errors.ts";
import { activityFromRow } from "./history-items.ts";
import { toAppMessages } from "./history-messages.ts";
import { historyRow, isItemRow } from "./history-row.ts";

const absentOr = (value: unknown, holds: (value: unknown) => boolean) =>
  value === undefined || value === null || holds(value);
const MESSAGE_STATUSES: readonly unknown[] = ["done", "error", "aborted", "streaming"];

/** Changed message rows, those of one turn as one reply. */
export const deltaMessagesToAppMessages = (rows: readonly unknown[]): Message[] =>
  toAppMessages(rows.flatMap((row) => changedRow(row) ?? []));

/** The row, unless it is a step of a turn. Rows that contradict themselves are left to the next full page. */
function changedRow(raw: unknown): Record<string, unknown> | undefined {
  const row = plainRecord(raw);
  const holds =
    row &&
    isSequence(row["id"]) &&
    typeof row["turn_id"] === "string" &&
    row["turn_id"] !== "" &&
    ["updated_seq", "last_fanout_seq", "persist_truncated_after_fanout_seq"].every((key) =>
      absentOr(row[key], isSequence),
    ) &&
    absentOr(row["visible"], (value) => typeof value === "boolean") &&
    absentOr(row["status"], (value) => MESSAGE_STATUSES.includes(value));
  if (!holds) return undefined;
  const read = historyRow(row);
  if (read ? isItemRow(read) : row["visible"] !== false) return undefined;
  return read ? row : { ...row, role: "assistant" };
}

/** Changed rows of turns. A row that the device took back comes as a tombstone. */
export function deltaActivityItems(rows: readonly unknown[]): TurnItem[] {
  return rows.flatMap((raw, index): TurnItem[] => {
    // Steps are the agent's, also where a device doesn't say so.
    const row = historyRow({ ...plainRecord(raw), role: plainRecord(raw)?.["role"] ?? "assistant" });
    const activity = row && activityFromRow(row, index);
    if (!activity || row.turn_id === undefined) return [];
    const { status, turn_completed_at: turnFinishedAt } = row;
    return [
      {
        turnId: row.turn_id,
        activity,
        hostStatus: status === "streaming" || status === "error" ? status : "done",
        tombstone: status === "superseded",
        ...(turnFinishedAt !== undefined && { turn: { turnFinishedAt, turnFinishedAtSource: "server" } }),
      },
    ];
  });
}

const cardRow = record({
  kind: oneOf("attachment"),
  activity_id: count,
  turn_id: (value) => (typeof value === "string" && value !== "" ? value : undefined),
  status: oneOf("streaming", "running", "success", "error", "aborted", "done", "accepted"),
  call_id: optional(text()),
  attachment: attachmentFromWire,
});

/** A card that the device stored as a row of its own. */
export function attachmentActivity(raw: unknown): ChatAttachment | undefined {
  const row = cardRow(raw);
  const sequences = ["created_seq", "updated_seq", "last_fanout_seq"];
  if (!row || !sequences.every((key) => absentOr(plainRecord(raw)?.[key], isSequence))) return undefined;
  return row.call_id === undefined || row.call_id === row.attachment.id ? row.attachment : undefined;
}

/**
 * That the user's credits are used up can stand in a row alone, below a reply that ended without text. Such replies
 * get the error's card, once: a row that was known before the page doesn't count again.
 */
export function deltaCreditErrorPatches(
  rows: readonly unknown[],
  messages: readonly Message[],
  previousMessages: readonly Message[],
): LiveBatch[] {
  const diagnostics = deltaActivityItems(rows)
    .map(({ activity }) => activity)
    .filter(tellsOfUsedCredits);
  if (diagnostics.length === 0) return [];
  return messages.flatMap((host) => {
    if (host.role !== "agent" || host.visible === false) return [];
    const before = previousMessages.findLast(({ role, turnId }) => role === "agent" && turnId === host.turnId);
    const found = rowsOf(host).find(
      (row): row is TextActivity =>
        tellsOfUsedCredits(row) &&
        diagnostics.some((diagnostic) => isSameText(row, diagnostic)) &&
        !(before && rowsOf(before).some((known) => isSameText(known, row))),
    );
    return found ? [{ source: "local", host: { id: host.id }, turn: creditsFailure(host, found) }] : [];
  });
}

function isSameText(a: AppActivity, b: TextActivity): boolean {
  return (
    a.kind === "text" &&
    sameActivityRow(a, b) &&
    a.text === b.text &&
    a.status === b.status &&
    a.updatedSeq === b.updatedSeq
  );
}
