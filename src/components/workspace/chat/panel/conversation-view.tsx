import { type Ref, useCallback, useEffect, useImperativeHandle, useRef } from "react";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { StatusRail } from "../bubble/status-rail.tsx";
import { ChatConversationSkeleton } from "./conversation-skeleton.tsx";
import { ChatHistory, type ChatHistoryHandle } from "./history-scroll/chat-history.tsx";
import type { useConversationHistory } from "./use-conversation-history.ts";

type ConversationViewProps = {
  agentId: string;
  conversationId: string;
  history: ReturnType<typeof useConversationHistory>;
  ref?: Ref<ChatHistoryHandle>;
};

/** The messages of a conversation, or what there is instead of them. */
export function ConversationView({ agentId, conversationId, history, ref }: ConversationViewProps) {
  const { timelineMessages, isKnown, loadOlder, loadNewer } = history;
  const isLoading = useChatStore(({ loadingHistory }) => loadingHistory);
  const failure = useChatStore(({ historyLoadFailureByConv }) => historyLoadFailureByConv[conversationId]);
  const accountId = useAuthStore(({ userInfo }) => userInfo?.sub);
  const deviceSn = useConnectionStore(({ result, targetSn }) => result?.deviceSn ?? targetSn);
  const renderMessage = useCallback(
    (message: Message) => <MessageBubble message={message} agentId={agentId} />,
    [agentId],
  );
  const list = useRef<ChatHistoryHandle>(null);
  useImperativeHandle(ref, () => ({
    toEnd: () => list.current?.toEnd(),
    reveal: (messageId) => list.current?.reveal(messageId) ?? false,
  }));
  useHighlight(list, timelineMessages);

  if (timelineMessages.length === 0) {
    if (failure && !isLoading)
      return (
        <DataUnavailableState
          availability="failed"
          className="flex-1"
          onAction={() => void useChatStore.getState().loadChatSessionHistory(agentId, conversationId)}
        />
      );
    return isKnown && !isLoading ? <div className="flex-1" /> : <ChatConversationSkeleton />;
  }
  return (
    <ChatHistory
      key={conversationId}
      ref={list}
      scope={accountId && deviceSn ? { accountId, deviceSn, sessionId: conversationId } : undefined}
      messages={timelineMessages}
      renderMessage={renderMessage}
      loadOlder={loadOlder}
      loadNewer={loadNewer}
      footer={<StatusRail conversationId={conversationId} last={timelineMessages.at(-1)} />}
    />
  );
}

/** Goes to the message that was searched for. */
function useHighlight(list: React.RefObject<ChatHistoryHandle | null>, messages: readonly Message[]): void {
  const highlighted = useChatStore(({ highlightMessageId }) => highlightMessageId);
  const isThere = highlighted !== null && messages.some(({ id }) => id === highlighted);
  useEffect(() => {
    if (!isThere || !highlighted) return;
    list.current?.reveal(highlighted);
    useChatStore.getState().clearHighlight();
  }, [isThere, highlighted, list]);
}
