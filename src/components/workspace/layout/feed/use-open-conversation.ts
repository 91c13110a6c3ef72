import { useRouter } from "@tanstack/react-router";
import { useCallback } from "react";
import { conversationActivationPatch } from "#src/stores/chat/activation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { withoutChatPlace } from "../handoffs/chat-place.ts";

/** Shows a conversation in the chat, at one of its messages when that is given. `rest` says what else stays of the address. */
export function useOpenConversation(rest = withoutChatPlace) {
  const router = useRouter();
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
      const { href } = router.state.location;
      await router.navigate({
        to: "/workspace/chat/$agentId",
        params: { agentId },
        search: (current: object) => ({
          ...rest(current),
          conversationId,
          ...(anchorMessageId !== undefined && { anchorMessageId }),
        }),
      });
      // The chat goes to a message when the address names it anew.
      if (anchorMessageId !== undefined && router.state.location.href === href)
        await useChatStore.getState().loadAroundMessage(conversationId, String(anchorMessageId));
    },
    [router, rest],
  );
}
