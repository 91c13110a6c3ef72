import { useEffect, useState } from "react";
import { subscribeAgentRemotelyDeleted } from "#src/services/notifications/agent-deleted.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Agent } from "#src/stores/workspace/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useChatNavigation } from "./navigation.ts";

/** When the agent of the page is deleted elsewhere, the page turns to the one that takes its place. */
export function useAgentDeletedRedirect(agentId: string | undefined): void {
  const { openConversation, leave } = useChatNavigation();
  useEffect(
    () =>
      subscribeAgentRemotelyDeleted((deleted) => {
        if (deleted.agentId !== agentId) return;
        // Who was writing to it stays there.
        const { deletedInSight } = useChatStore.getState();
        if (Object.values(deletedInSight).some((chat) => chat.agentId === agentId)) return;
        if (deleted.notice) tellUser("info", deleted.notice);
        if (deleted.replacementAgentId) void openConversation(deleted.replacementAgentId, null, { replace: true });
        else leave();
      }),
    [agentId, openConversation, leave],
  );
}

/** The agent of the page. One that was deleted while the user wrote to it stays there until they go on. */
export function useAgentOfPage(agentId: string | undefined, listed: Agent | undefined): Agent | undefined {
  const [last, setLast] = useState(listed);
  if (listed && listed !== last) setLast(listed);
  const isKept = useChatStore(({ deletedInSight }) =>
    Object.values(deletedInSight).some((chat) => chat.agentId !== undefined && chat.agentId === last?.id),
  );
  return listed ?? (isKept && last?.id === agentId ? last : undefined);
}
