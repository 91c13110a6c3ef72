import { useConnectionStore } from "../../connection/index.ts";
import { selectNewSessionModelId, useWorkspaceStore } from "../../workspace/index.ts";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";
import { prepareNewChatDraft } from "../connectors/new-chat.ts";
import { useDraftStore } from "../drafts/index.ts";
import { currentChatPrincipal } from "../principal.ts";
import { useChatStore } from "../store.ts";
import { prefetchNewSession } from "./new-session-pool.ts";

/**
 * Has the session of a new chat made while its first message is being written, from its first letter on. A text that was
 * left in the composer may stay there for ever. Runs once in every page.
 */
export function prepareNextChats(): () => void {
  return useDraftStore.subscribe(({ draftsByConv, scope }, before) => {
    const { activeConversationId, creatingNewSession, conversationsByAgent } = useChatStore.getState();
    if (activeConversationId !== null || creatingNewSession || scope !== before.scope) return;
    const workspace = useWorkspaceStore.getState();
    const { currentAgentId: agentId } = workspace;
    const { sub } = currentChatPrincipal() ?? {};
    if (!agentId || !sub || !useConnectionStore.getState().result) return;
    const composer = newAgentDraftKey(sub, scope.deviceSn, agentId);
    // Other windows show the same text, and one session is enough.
    if (before.draftsByConv[composer] || !draftsByConv[composer] || !document.hasFocus()) return;
    prefetchNewSession(agentId, {
      hasExistingSession: (conversationsByAgent[agentId]?.length ?? 0) > 0,
      modelId: selectNewSessionModelId(workspace, agentId) ?? undefined,
    });
    prepareNewChatDraft(agentId);
  });
}
