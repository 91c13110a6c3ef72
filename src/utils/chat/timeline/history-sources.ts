import { rowsOf } from "./host-rows.ts";
import type { TurnItem } from "./batches.ts";
import type { Message } from "./records.ts";

/** The stored rows that the message was made from; a copy under another id has none. */
export function historySourcesOf(message: Message): readonly string[] {
  return message.historySources?.messageId === message.id ? message.historySources.rowIds : [];
}

/** The stored row that the message has its own facts from. What was live before took that row up first. */
export function speakingRowOf(message: Message): string | undefined {
  const sources = historySourcesOf(message);
  return sources.includes(message.id) ? message.id : sources[0];
}

export function historyMessageIncludesSourceId(message: Message, rowId: string, singleSourceOnly = false): boolean {
  const sources = historySourcesOf(message);
  if (singleSourceOnly && sources.length !== 1) return false;
  return message.id === rowId || sources.includes(rowId);
}

export function withSources(message: Message, rowIds: readonly string[]): Message {
  const known = historySourcesOf(message);
  const added = rowIds.filter((id) => !known.includes(id));
  if (added.length === 0) return message;
  return { ...message, historySources: { messageId: message.id, rowIds: [...known, ...added] } };
}

/** Stored rows are numbered in the order of the conversation; undefined for what was never stored. */
export function placeInHistory(message: Message): number | undefined {
  let first = rowNumber(message.id) ?? Infinity;
  for (const id of historySourcesOf(message)) first = Math.min(first, rowNumber(id) ?? Infinity);
  return first === Infinity ? undefined : first;
}

function rowNumber(id: string): number | undefined {
  const number = id.startsWith("hist-") && id.length > 5 ? Number(id.slice(5)) : Number.NaN;
  return Number.isSafeInteger(number) ? number : undefined;
}

/**
 * Whether a page was read before another one that the list has already. The device numbers every write, so the
 * highest number tells. A late page adds what is missing but takes nothing back.
 */
export function isLatePage(messages: readonly Message[], page: readonly Message[], items: readonly TurnItem[] = []) {
  const written = Math.max(lastWrite(page), ...items.map(({ activity }) => activity.updatedSeq ?? -1));
  return written < lastWrite(messages);
}

function lastWrite(messages: readonly Message[]): number {
  let last = -1;
  for (const message of messages) {
    last = Math.max(last, message.updatedSeq ?? -1);
    for (const row of rowsOf(message)) last = Math.max(last, row.updatedSeq ?? -1);
  }
  return last;
}
