import type { ChatState, SetChat } from "./state.ts";
import { without } from "#src/utils/without.ts";

/** What changes when a conversation, or with null a blank chat, becomes the one that is shown. */
export const conversationActivationPatch = (
  { turnIdBySession, activeConversationId, loadingHistory }: ChatState,
  convId: string | null,
): Pick<ChatState, "activeConversationId" | "currentTurnId" | "loadingHistory"> => ({
  activeConversationId: convId,
  currentTurnId: (convId !== null && turnIdBySession.get(convId)) || null,
  // Whoever leaves a chat that is still loading never hears of its end, and nothing else has to be waited for.
  loadingHistory: loadingHistory && convId === activeConversationId,
});

export function activationActions(set: SetChat) {
  function setActiveConversation(convId: string | null = null): void {
    set((state) => conversationActivationPatch(state, convId));
  }
  /** The conversation to which an agent's chat opens the next time. */
  function rememberAgentConversation(agentId: string, convId: string | null = null): void {
    set(({ lastConversationIdByAgent: remembered }) => ({
      lastConversationIdByAgent: convId === null ? without(remembered, agentId) : { ...remembered, [agentId]: convId },
    }));
  }
  function clearHighlight(): void {
    set(() => ({ highlightMessageId: null }));
  }

  return { setActiveConversation, rememberAgentConversation, clearHighlight };
}
