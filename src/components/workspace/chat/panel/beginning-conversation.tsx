import { useMemo } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { MessageBubble } from "../bubble/message-bubble.tsx";
import { MessageContext } from "../bubble/surroundings.ts";
import { useConversationRows } from "../bubble/turn-status/use-conversation-rows.ts";

/** Whether a first message is under way, for which the device still has to make the conversation. */
export const useIsBeginning = (agentId: string): boolean =>
  useChatStore(({ feedbackPhaseByTurn }) =>
    [...feedbackPhaseByTurn.values()].some((feedback) => feedback.convId === null && feedback.agentId === agentId),
  );

const NO_MESSAGES: Message[] = [];

/** The first message, as it will stand in its conversation. */
export function BeginningConversation({ agentId }: { agentId: string }) {
  const { rows } = useConversationRows(agentId, null, NO_MESSAGES);
  const surroundings = useMemo(() => ({ agentId, conversationId: null }), [agentId]);
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-6">
      <div className="mx-auto max-w-(--column) pt-4 pb-2">
        <MessageContext value={surroundings}>
          {rows.map((row) => (
            <div key={row.id} data-chat-message-row="">
              <MessageBubble message={row} />
            </div>
          ))}
        </MessageContext>
      </div>
    </div>
  );
}
