import type { Message } from "#src/utils/chat/timeline/records.ts";
import { orderedQueueIds } from "#src/stores/chat/view-state/queue-order.ts";

const visibleChatMessages = (messages: readonly Message[]): Message[] =>
  messages.filter((message) => message.visible !== false);

type Parts = { queuedMessages: Message[]; timelineMessages: Message[] };

/** What still waits stands above the composer, everything else in the conversation; nothing stands in both. */
export function partitionQueuedMessagesForComposer(
  messages: readonly Message[],
  queuedIds: readonly string[] = [],
): Parts {
  const visible = visibleChatMessages(messages);
  const waiting = orderedQueueIds(queuedIds, visible);
  if (waiting.length === 0) return { queuedMessages: [], timelineMessages: visible };
  const byId = new Map(visible.map((message) => [message.id, message]));
  const ids = new Set(waiting);
  return {
    queuedMessages: waiting.map((id) => byId.get(id)!),
    timelineMessages: visible.filter(({ id }) => !ids.has(id)),
  };
}
