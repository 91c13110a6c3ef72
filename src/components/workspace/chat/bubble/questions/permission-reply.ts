import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { sessionBelongsToAgent } from "#src/utils/chat/converters/conversation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { type Standing, standingNow } from "#src/utils/session/index.ts";

/** Under what the user has answered. A right may only be given there. */
export type FilePermissionReplyScope = {
  sessionId: string;
  agentId: string;
  accountId: string | undefined;
  standing: Standing;
  connection: object;
  isShown: () => boolean;
};

export type PermissionAction = "allowed" | "denied";

const belongs = (sessionId: string, agentId: string) =>
  sessionBelongsToAgent(sessionId, agentId, useChatStore.getState().conversationsByAgent[agentId]);

/** The chat that is open, unless another place shows the session. */
export function captureFilePermissionReplyScope(
  sessionId: string,
  place?: { agentId: string; isShown: () => boolean },
): FilePermissionReplyScope | undefined {
  const agentId = place?.agentId ?? useWorkspaceStore.getState().currentAgentId;
  const { result: connection } = useConnectionStore.getState();
  if (!agentId || !connection || !belongs(sessionId, agentId)) return undefined;
  const accountId = useAuthStore.getState().userInfo?.sub;
  const isOpen = () =>
    useChatStore.getState().activeConversationId === sessionId &&
    useWorkspaceStore.getState().currentAgentId === agentId;
  return { sessionId, agentId, accountId, standing: standingNow(), connection, isShown: place?.isShown ?? isOpen };
}

/** A new connection to the same device counts as another one. */
export function isFilePermissionReplyScopeCurrent(scope: FilePermissionReplyScope): boolean {
  return (
    scope.isShown() &&
    useConnectionStore.getState().result === scope.connection &&
    belongs(scope.sessionId, scope.agentId) &&
    useAuthStore.getState().userInfo?.sub === scope.accountId &&
    !scope.standing.isOver()
  );
}

type PermissionResponse = {
  paths: readonly string[];
  action: PermissionAction;
  agentId: string;
  client: Pick<LocalServerClient, "grantPermission" | "denyPermission">;
  /** Throws when the answer no longer holds. */
  assertScope: () => void;
  sendReply: () => Promise<unknown>;
};

/** Changes the agent's rights, one path after the other, and tells the agent. Whatever fails ends it there. */
export async function applyFilePermissionResponse(response: PermissionResponse): Promise<void> {
  const { paths, action, agentId, client, assertScope, sendReply } = response;
  for (const path of paths) {
    assertScope();
    await (action === "allowed"
      ? client.grantPermission(path, "subtree", { agentId })
      : client.denyPermission(path, { agentId }));
    assertScope();
  }
  assertScope();
  await sendReply();
}
