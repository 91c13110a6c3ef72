import { withChanges } from "./changes.ts";
import type { WindowContext } from "./batches.ts";
import type { Message } from "./records.ts";

/** What the user wrote and the device doesn't have yet. Nothing but the user takes it from the list. */
export function isUnsent({ role, userStatus }: Message): boolean {
  return role === "user" && (userStatus === "queued" || userStatus === "sending" || userStatus === "failed");
}

/**
 * Keeps the list within its window. Whole turns leave together, from the end where the page at hand isn't: paging
 * back drops the newest, everything else the oldest. The messages beside the gap say that the device holds more.
 */
export function evictTurns(
  messages: Message[],
  window: WindowContext | undefined,
  end: "oldest" | "newest",
  preserveTurnId = window?.preserveTurnId,
): Message[] {
  if (!window || messages.length <= window.maxRows) return messages;
  const dropped = window.maxRows <= 0 ? new Set(messages) : turnsToDrop(messages, window.maxRows, end, preserveTurnId);
  const kept = messages.filter((message) => !dropped.has(message) || isUnsent(message));
  return kept.length === messages.length ? messages : markGap(messages, kept, end);
}

function turnsToDrop(messages: Message[], bound: number, end: "oldest" | "newest", preserved?: string): Set<Message> {
  const turns = Map.groupBy(messages, ({ turnId }) => turnId);
  const dropped = new Set<Message>();
  let excess = messages.length - bound;
  let passedPreserved = false;
  for (const message of end === "newest" ? messages.toReversed() : messages) {
    if (excess <= 0) break;
    if (dropped.has(message) || isUnsent(message)) continue;
    if (preserved !== undefined && message.turnId === preserved) {
      passedPreserved = true;
      continue;
    }
    if (message.turnId === undefined && passedPreserved) break;
    const leaving = message.turnId === undefined ? [message] : (turns.get(message.turnId) ?? []);
    for (const gone of leaving) {
      dropped.add(gone);
      if (!isUnsent(gone)) excess--;
    }
  }
  return dropped;
}

function markGap(before: Message[], kept: Message[], end: "oldest" | "newest"): Message[] {
  const held = new Set(kept);
  if (end === "oldest") {
    const edge = kept.findIndex((message) => !isUnsent(message));
    return edge < 0 ? kept : kept.with(edge, withChanges(kept[edge] as Message, { olderMissing: true }));
  }
  const firstGone = before.findIndex((message) => !held.has(message));
  const edge = before.slice(0, firstGone).findLast((message) => !isUnsent(message));
  return edge ? kept.with(kept.indexOf(edge), withChanges(edge, { newerMissing: true })) : kept;
}

/** Where the device holds more than the list: before its first message, and after one that it names. */
export function windowGaps(messages: readonly Message[]): { older: boolean; newerAfter?: Message } {
  const newerAfter = messages.find((message) => message.newerMissing);
  return { older: messages.some((message) => message.olderMissing), ...(newerAfter && { newerAfter }) };
}
