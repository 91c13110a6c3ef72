import { Scope } from "#shared/scope.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { selectNewSessionModelId, useWorkspaceStore } from "../../workspace/index.ts";
import { newAgentDraftKey } from "../composer-keys.ts";
import { captureDraftScope, getDraft, useDraftStore } from "../drafts/index.ts";
import { currentChatPrincipal } from "../principal.ts";
import { useChatStore } from "../store.ts";
import { prefetchNewSession } from "./new-session-pool.ts";

/** The chat that the user is about to begin: something stands in its composer already. */
function chatBeingWritten() {
  const { activeConversationId, creatingNewSession, conversationsByAgent } = useChatStore.getState();
  const workspace = useWorkspaceStore.getState();
  const { currentAgentId: agentId } = workspace;
  const { sub } = currentChatPrincipal() ?? {};
  const isBlank = activeConversationId === null && !creatingNewSession;
  if (!isBlank || !agentId || !sub || !useConnectionStore.getState().result) return undefined;
  if (getDraft(newAgentDraftKey(sub, captureDraftScope().deviceSn, agentId)) === "") return undefined;
  const hasExistingSession = (conversationsByAgent[agentId]?.length ?? 0) > 0;
  return { agentId, hasExistingSession, modelId: selectNewSessionModelId(workspace, agentId) ?? undefined };
}

/** Has the session of a new chat made while its first message is being written. Runs once in every page. */
export function prepareNextChats(): () => void {
  const scope = new Scope();
  let prepared: string | undefined;
  const prepare = () => {
    const next = chatBeingWritten();
    const key = next && JSON.stringify(next);
    if (key === prepared) return;
    prepared = key;
    if (next) prefetchNewSession(next.agentId, next);
  };
  for (const store of [useChatStore, useConnectionStore, useDraftStore, useWorkspaceStore])
    scope.add(store.subscribe(prepare));
  return () => scope.end();
}
