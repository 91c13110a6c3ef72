import { useEffect } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";

/** What comes into any other conversation, or while nobody looks, is unread. */
export function useSeenConversation(conversationId: string | null): void {
  useEffect(() => {
    const { setFocusedConversationId } = useChatStore.getState();
    const follow = () => setFocusedConversationId(document.visibilityState === "visible" ? conversationId : null);
    follow();
    document.addEventListener("visibilitychange", follow);
    return () => {
      document.removeEventListener("visibilitychange", follow);
      setFocusedConversationId(null);
    };
  }, [conversationId]);
}
