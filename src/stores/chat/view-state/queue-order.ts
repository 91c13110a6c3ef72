import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isQueueSteerPending } from "#src/utils/chat/turn-intent.ts";

/** The waiting messages as they stand above the composer: in the queue's order, then those that it doesn't know. */
export function orderedQueueIds(order: readonly string[], messages: readonly Message[]): string[] {
  const ordered = new Set(order);
  const waiting = messages.filter(
    (message) =>
      message.role === "user" &&
      (message.userStatus === "queued" || (ordered.has(message.id) && isQueueSteerPending(message))),
  );
  const ids = new Set(waiting.map(({ id }) => id));
  return [...order.filter((id) => ids.has(id)), ...[...ids].filter((id) => !ordered.has(id))];
}
