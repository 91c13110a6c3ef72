import { useEffect, useMemo, useRef, useState } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { steadyMessages } from "#src/utils/chat/timeline/views/steady.ts";
import { windowGaps } from "#src/utils/chat/timeline/window.ts";
import type { ChatViewScope } from "#src/stores/chat/view-state/scope.ts";
import { readChatScrollMemory } from "#src/stores/chat/view-state/scroll-memory.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { partitionQueuedMessagesForComposer } from "../composer/queue/partition.ts";
import { useHistoryLoadFeedback } from "./use-history-load-feedback.ts";

const NO_MESSAGES: Message[] = [];

/** The message at which the user has left a conversation, unless that was its end. */
export function readingPlaceOf(scope: ChatViewScope | undefined): string | undefined {
  const position = readChatScrollMemory(scope);
  return position?.following === false ? position.anchor?.messageId : undefined;
}

/** What the conversation consists of, loaded anew whenever it is shown and whenever the device comes back. */
export function useConversationHistory(
  agentId: string,
  conversationId: string | null,
  anchorMessageId?: number,
  scope?: ChatViewScope,
) {
  const [steady] = useState(steadyMessages);
  const messages = useChatStore(({ messagesByConv }) => steady(messagesByConv[conversationId ?? ""]));
  const queue = useChatStore(({ messageQueue }) => messageQueue[conversationId ?? ""]);
  const cleared = useChatStore(({ clearedByConv }) => clearedByConv[conversationId ?? ""]);
  const isLoading = useChatStore(({ loadingHistory }) => loadingHistory);
  const connection = useConnectionStore(({ result }) => result);
  const loadWithFeedback = useHistoryLoadFeedback(`${agentId}:${conversationId}`);
  /** What the address names, once the chat has gone there: another connection doesn't take the reader back to it. */
  const visited = useRef<string>(undefined);

  useEffect(() => {
    const { loadChatSessionHistory, loadAroundMessage, sessionsAwaitingFirstSend, messagesByConv } =
      useChatStore.getState();
    const isNew = sessionsAwaitingFirstSend.some(({ sessionId }) => sessionId === conversationId);
    if (!connection || conversationId === null || isNew) return;
    // After a restart the place where one was reading can lie far behind the newest page.
    const left = messagesByConv[conversationId] ? undefined : readingPlaceOf(scope);
    const named = anchorMessageId === undefined ? undefined : `${conversationId} ${anchorMessageId}`;
    if (visited.current !== named) visited.current = undefined;
    const place = anchorMessageId === undefined || visited.current ? left : String(anchorMessageId);
    void loadWithFeedback(async (feedback) => {
      if (place !== undefined && (await loadAroundMessage(conversationId, place))) {
        visited.current = named;
        return true;
      }
      const isStillShown = () => useChatStore.getState().activeConversationId === conversationId;
      const options = { ...feedback, isStillShown };
      return !feedback.signal.aborted && loadChatSessionHistory(agentId, conversationId, options);
    });
  }, [agentId, conversationId, anchorMessageId, scope, connection, loadWithFeedback]);

  return useMemo(() => {
    const convId = conversationId ?? "";
    const all = messages ?? NO_MESSAGES;
    const { older, newerAfter } = windowGaps(all);
    return {
      isKnown: messages !== undefined,
      // Where something was cleared it says so, and doesn't look like a new chat.
      isEmpty: messages?.length === 0 && !isLoading && cleared === undefined,
      cleared: older ? undefined : cleared,
      ...partitionQueuedMessagesForComposer(all, queue),
      loadOlder: older ? () => void useChatStore.getState().loadOlderHistory(convId) : undefined,
      loadTail: () => useChatStore.getState().loadChatSessionHistory(agentId, convId, { forceTail: true }),
      loadNewer: newerAfter ? () => void useChatStore.getState().loadNewerHistory(convId) : undefined,
    };
  }, [messages, queue, agentId, conversationId, isLoading, cleared]);
}
