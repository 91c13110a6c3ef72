import { useEffect } from "react";
import { subscribeAgentRemotelyDeleted } from "#src/services/notifications/agent-deleted.ts";
import { useChatNavigation } from "./navigation.ts";

/** When the agent of the page is deleted elsewhere, the page turns to the one that takes its place. */
export function useAgentDeletedRedirect(agentId: string | undefined): void {
  const { openConversation, leave } = useChatNavigation();
  useEffect(
    () =>
      subscribeAgentRemotelyDeleted((deleted) => {
        if (deleted.agentId !== agentId) return;
        if (deleted.replacementAgentId) void openConversation(deleted.replacementAgentId, null, { replace: true });
        else leave();
      }),
    [agentId, openConversation, leave],
  );
}
