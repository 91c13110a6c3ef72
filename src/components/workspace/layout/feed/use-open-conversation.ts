import { useNavigate } from "@tanstack/react-router";
import { useCallback } from "react";
import { isAttachmentUploading } from "#src/stores/chat/attachments.ts";
import { conversationActivationPatch } from "#src/stores/chat/activation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { withoutChatPlace } from "../handoffs/chat-place.ts";

/** Shows a conversation in the chat, at one of its messages when that is given. */
export function useOpenConversation() {
  const navigate = useNavigate();
  return useCallback(
    async (agentId: string, conversationId: string, anchorMessageId?: number) => {
      // Leaving now would cost the user what is on its way into the composer.
      if (useChatStore.getState().pendingAttachments.some(isAttachmentUploading)) return;
      useWorkspaceStore.getState().switchAgent(agentId);
      useChatStore.setState((state) => ({
        ...conversationActivationPatch(state, conversationId),
        loadingHistory: true,
        isTyping: false,
      }));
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
