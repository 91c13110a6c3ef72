import { agentBubbleHasVisibleOutput } from "../endings/visible-output.ts";
import type { ChatState } from "../state.ts";
import { messagesPatch } from "../turns.ts";

/** Takes out the empty reply that was prepared for a turn which doesn't come. */
export const withoutPreparedReply = (
  state: ChatState,
  { convId, turnId, agentMsgId }: { convId: string; turnId: string; agentMsgId?: string },
): Partial<ChatState> =>
  messagesPatch(state, convId, (messages) => {
    const kept = messages.filter(
      (message) =>
        message.role === "user" ||
        (message.id !== agentMsgId && message.turnId !== turnId) ||
        agentBubbleHasVisibleOutput(message),
    );
    return kept.length === messages.length ? messages : kept;
  });
