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
    const isOtherAgent = currentAgentId !== null && currentAgentId !== agentId;
    useChatStore.setState((state) => ({
      // A chat that is just being made with the one before doesn't follow the user here.
      ...(isOtherAgent && conversationId === null && { blankChats: state.blankChats + 1 }),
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
