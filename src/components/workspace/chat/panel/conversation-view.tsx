import { type Ref, useCallback, useEffect, useImperativeHandle, useMemo, useRef } from "react";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { MessageContext } from "../bubble/surroundings.ts";
import { useConversationRows } from "../bubble/turn-status/use-conversation-rows.ts";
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
  const { rows, replies } = useConversationRows(agentId, conversationId, timelineMessages);
  const renderMessage = useCallback(
    (message: Message) => <MessageBubble message={message} replies={replies.get(message.id)} />,
    [replies],
  );
  const surroundings = useMemo(() => {
    const scope = accountId && deviceSn ? { accountId, deviceSn, sessionId: conversationId } : undefined;
    return { agentId, conversationId, scope };
  }, [agentId, conversationId, accountId, deviceSn]);
  const list = useRef<ChatHistoryHandle>(null);
  useImperativeHandle(ref, () => ({
    toEnd: () => list.current?.toEnd(),
    reveal: (messageId) => list.current?.reveal(messageId) ?? false,
  }));
  useHighlight(list, rows);

  if (rows.length === 0) {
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
    <MessageContext value={surroundings}>
      <ChatHistory
        key={conversationId}
        ref={list}
        scope={surroundings.scope}
        messages={rows}
        renderMessage={renderMessage}
        loadOlder={loadOlder}
        loadNewer={loadNewer}
      />
    </MessageContext>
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
