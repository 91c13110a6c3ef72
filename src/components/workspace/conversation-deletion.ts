import { useRouter } from "@tanstack/react-router";
import { useCallback } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import { shownConversation } from "./layout/feed/use-shown-conversation.ts";

/** Deletes a conversation. True when the page showed it to the end: then it has to show something else. */
export function useConversationDeletion(): (agentId: string, id: string) => Promise<boolean> {
  const router = useRouter();
  return useCallback(
    async (agentId, id) => {
      const isShown = () => id === shownConversation(router.state.location);
      // The chat leads away from a conversation that is gone, so afterwards it is too late to look.
      let wasShown = false;
      const end = useChatStore.subscribe(({ locallyDeletedSessionIds: gone }, before) => {
        if (gone !== before.locallyDeletedSessionIds && gone.includes(id)) wasShown ||= isShown();
      });
      const isDeleted = await useChatStore.getState().deleteChatSession(agentId, id).finally(end);
      return isDeleted && (wasShown || isShown());
    },
    [router],
  );
}
