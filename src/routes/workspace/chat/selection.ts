import { useLayoutEffect } from "react";
import { conversationActivationPatch } from "#src/stores/chat/activation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

/** What the address shows is what the stores work on, whoever has changed the address. */
export function useSelection(agentId: string | undefined, conversationId: string | null): void {
  useLayoutEffect(() => {
    if (!agentId) return;
    useWorkspaceStore.getState().switchAgent(agentId);
    useChatStore.setState((state) => ({
      ...(state.activeConversationId !== conversationId && {
        ...conversationActivationPatch(state, conversationId),
        searchAnchorActive: false,
        highlightMessageId: null,
      }),
      ...(state.pendingCreatedSession?.sessionId === conversationId && { pendingCreatedSession: null }),
    }));
    if (conversationId) useChatStore.getState().rememberAgentConversation(agentId, conversationId);
  }, [agentId, conversationId]);
  // Who goes on to another agent or page isn't called back by a chat that is just being made.
  useLayoutEffect(() => {
    if (!agentId) return undefined;
    return () => useChatStore.setState(({ blankChats }) => ({ blankChats: blankChats + 1 }));
  }, [agentId]);
}
