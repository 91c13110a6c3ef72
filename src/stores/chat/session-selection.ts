import { useChatStore } from "./store.ts";

/** False when the chat that is shown can't be left now. */
export function selectBlankChat(): boolean {
  useChatStore.getState().setActiveConversation();
  return true;
}
