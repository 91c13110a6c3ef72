import { type ChatState, useChatStore } from "./store.ts";

/** What changes when a conversation, or a blank chat, becomes the one that is shown. */
export const conversationActivationPatch = (_state: ChatState, activeConversationId: string | null) => ({
  activeConversationId,
});

/** False when the chat that is shown can't be left now. */
export function selectBlankChat(): boolean {
  useChatStore.setState((state) => conversationActivationPatch(state, null));
  return true;
}

/** The conversation to which an agent's chat opens the next time. */
export function rememberAgentConversation(agentId: string, conversationId: string | null): void {
  useChatStore.setState(({ lastConversationIdByAgent }) => {
    const next = { ...lastConversationIdByAgent };
    if (conversationId === null) delete next[agentId];
    else next[agentId] = conversationId;
    return { lastConversationIdByAgent: next };
  });
}
