import { useEffect, useLayoutEffect } from "react";
import { snKey } from "#shared/device-serial.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { type ContextChatPointer, enterContextChat, showContextChat } from "#src/stores/context-chat/index.ts";
import { useContextChatSessionStore } from "#src/stores/context-chat/pointers.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

/**
 * While it is mounted, what all chats share works on the conversation beside the page. Afterwards the chat's own page is
 * as it was. Answers that conversation as soon as it may be shown.
 */
export function useContextChatSession(deviceSn: string | null, enabled = true): ContextChatPointer | undefined {
  const hasAgents = useWorkspaceStore(({ agents }) => agents.length > 0);
  const isWanted = enabled && deviceSn !== null && hasAgents;
  // The page that comes next chooses its own conversation, and this one has to let go before that.
  useLayoutEffect(() => {
    if (!isWanted) return;
    return enterContextChat(deviceSn);
  }, [deviceSn, isWanted]);
  const key = snKey(deviceSn ?? "");
  const shown = useContextChatSessionStore(({ pointers, shownSn }) =>
    isWanted && shownSn === key ? pointers[key] : undefined,
  );
  useLayoutEffect(() => {
    if (shown) showContextChat(shown);
  }, [shown]);

  const goneId = useChatStore(({ sessionRouteRecoveryIds, locallyDeletedSessionIds }) =>
    [...sessionRouteRecoveryIds, ...locallyDeletedSessionIds].find((id) => id === shown?.conversationId),
  );
  useEffect(() => {
    if (goneId && shown && deviceSn) useContextChatSessionStore.getState().inherit(deviceSn, shown.agentId, null);
  }, [goneId, shown, deviceSn]);
  return shown;
}
