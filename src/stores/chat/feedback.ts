import { useChatStore } from "./store.ts";
import { createTurnFeedback } from "./turn-feedback.ts";
import { agentIdForConversation, isUserMessage } from "./turns.ts";

/** What the chat says of its turns between Send and the first word of the answer. */
export const turnFeedback = createTurnFeedback(useChatStore, {
  agentOf: (convId) => agentIdForConversation(convId) ?? undefined,
  textOf: (convId, userMsgId) =>
    useChatStore.getState().messagesByConv[convId]?.findLast(isUserMessage(userMsgId))?.content,
});
