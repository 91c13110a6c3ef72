import { useEffect } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { BrowserTakeover, Message } from "#src/utils/chat/timeline/records.ts";

/** The browser tab that the agent has handed over since the user last wrote. */
function handedOverTab(messages: readonly Message[], agentId: string): BrowserTakeover | undefined {
  const isTurnOfUser = ({ role, userStatus }: Message) => role === "user" && userStatus !== "queued";
  const handsOver = ({ uiHint, visible }: Message) => visible !== false && uiHint?.agent_id === agentId;
  // Looked for from the end, and never beyond the user's last message.
  const last = messages.findLast((message) => isTurnOfUser(message) || handsOver(message));
  return last && handsOver(last) ? last.uiHint : undefined;
}

/** Tells of each browser tab that the agent hands over in a conversation. */
export function useFollowedBrowser(
  agentId: string,
  conversationId: string | null,
  onHandedOver: (tab: BrowserTakeover) => void,
): void {
  const tab = useChatStore(({ messagesByConv }) =>
    conversationId === null ? undefined : handedOverTab(messagesByConv[conversationId] ?? [], agentId),
  );
  useEffect(() => {
    if (tab) onHandedOver(tab);
  }, [tab, onHandedOver]);
}
