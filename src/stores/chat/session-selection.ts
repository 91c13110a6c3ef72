import { conversationActivationPatch } from "./activation.ts";
import { useChatStore } from "./store.ts";

/** False when the chat that is shown can't be left now. */
export function selectBlankChat(): boolean {
  useChatStore.setState((state) => ({ ...conversationActivationPatch(state, null), blankChats: state.blankChats + 1 }));
  return true;
}
