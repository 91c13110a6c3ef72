import { useNavigate } from "@tanstack/react-router";
import { useCallback } from "react";
import { conversationActivationPatch } from "#src/stores/chat/activation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { withoutChatPlace } from "../handoffs/chat-place.ts";

/** Shows a conversation in the chat, at one of its messages when that is given. */
export function useOpenConversation() {
  const navigate = useNavigate();
  return useCallback(
    async (agentId: string, conversationId: string, anchorMessageId?: number) => {
      useWorkspaceStore.getState().switchAgent(agentId);
      useChatStore.setState((state) =>
        // What is open already isn't loaded again, so nobody would ever say that it has come.
        state.activeConversationId === conversationId
          ? {}
          : { ...conversationActivationPatch(state, conversationId), loadingHistory: true, isTyping: false },
      );
      useChatStore.getState().rememberAgentConversation(agentId, conversationId);
      await navigate({
        to: "/workspace/chat/$agentId",
        params: { agentId },
        search: (current) => ({
          ...withoutChatPlace(current),
          conversationId,
          ...(anchorMessageId !== undefined && { anchorMessageId }),
        }),
      });
    },
    [navigate],
  );
}
