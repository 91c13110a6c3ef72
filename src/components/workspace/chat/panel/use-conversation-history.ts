import { useEffect, useMemo } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { windowGaps } from "#src/stores/chat/timeline/window.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { partitionQueuedMessagesForComposer } from "../composer/queue/partition.ts";
import { useHistoryLoadFeedback } from "./use-history-load-feedback.ts";

const NO_MESSAGES: Message[] = [];

/** What the conversation consists of, loaded anew whenever it is shown and whenever the device comes back. */
export function useConversationHistory(
  agentId: string,
  conversationId: string | null,
  anchorMessageId: number | undefined,
) {
  const messages = useChatStore(({ messagesByConv }) => messagesByConv[conversationId ?? ""]);
  const queue = useChatStore(({ messageQueue }) => messageQueue[conversationId ?? ""]);
  const isLoading = useChatStore(({ loadingHistory }) => loadingHistory);
  const connection = useConnectionStore(({ result }) => result);
  const loadWithFeedback = useHistoryLoadFeedback(`${agentId}:${conversationId}`);

  useEffect(() => {
    const { loadChatSessionHistory, loadAroundMessage, sessionsAwaitingFirstSend } = useChatStore.getState();
    const isNew = sessionsAwaitingFirstSend.some(({ sessionId }) => sessionId === conversationId);
    if (!connection || conversationId === null || isNew || useChatStore.getState().turnIdBySession.has(conversationId))
      return;
    void loadWithFeedback(async (feedback) => {
      const isThere = await loadChatSessionHistory(agentId, conversationId, feedback);
      return anchorMessageId !== undefined && !feedback.signal.aborted
        ? loadAroundMessage(conversationId, String(anchorMessageId))
        : isThere;
    });
  }, [agentId, conversationId, anchorMessageId, connection, loadWithFeedback]);

  return useMemo(() => {
    const convId = conversationId ?? "";
    const all = messages ?? NO_MESSAGES;
    const { older, newerAfter } = windowGaps(all);
    return {
      isKnown: messages !== undefined,
      isEmpty: messages?.length === 0 && !isLoading,
      ...partitionQueuedMessagesForComposer(all, queue),
      loadOlder: older ? () => void useChatStore.getState().loadOlderHistory(convId) : undefined,
      loadNewer: newerAfter ? () => void useChatStore.getState().loadNewerHistory(convId) : undefined,
    };
  }, [messages, queue, conversationId, isLoading]);
}
