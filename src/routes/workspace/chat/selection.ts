import { useLayoutEffect } from "react";
import { conversationActivationPatch } from "#src/stores/chat/activation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

/** What the address shows is what the stores work on, whoever has changed the address. */
export function useSelection(agentId: string | undefined, conversationId: string | null): void {
  useLayoutEffect(() => {
    if (!agentId) return;
    const { currentAgentId, switchAgent } = useWorkspaceStore.getState();
    switchAgent(agentId);
    useChatStore.setState((state) => ({
      // Each agent has a next chat of its own. One that is just being made doesn't follow the user there.
      ...(conversationId === null &&
        currentAgentId !== null &&
        currentAgentId !== agentId && { blankChats: state.blankChats + 1 }),
      ...(state.activeConversationId !== conversationId && {
        ...conversationActivationPatch(state, conversationId),
        searchAnchorActive: false,
        highlightMessageId: null,
      }),
      ...(state.pendingCreatedSession?.sessionId === conversationId && { pendingCreatedSession: null }),
    }));
    if (conversationId) useChatStore.getState().rememberAgentConversation(agentId, conversationId);
  }, [agentId, conversationId]);
}
