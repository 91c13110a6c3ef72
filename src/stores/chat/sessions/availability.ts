import { LocalServerError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { isRecord } from "#shared/readers.ts";
import { conversationActivationPatch } from "../activation.ts";
import { putDenial } from "../history/failure-window.ts";
import { type ChatState, type HistoryLoadFailure, useChatStore } from "../store.ts";
import { without } from "#src/utils/without.ts";

const MOST_RECOVERIES = 64;
/** Somebody looks at the page and waits for the chat to open. */
const PATIENCE_MS = 3000;

const GONE_CODES: readonly unknown[] = ["session_gone", "conversation_not_found"];
const GONE_WORDS =
  /(session|conversation).*(not found|does not exist|unknown)|(not found|does not exist).*(session|conversation)/i;

/** Whether the device said that it doesn't have the conversation. */
export function isSessionGoneError(error: unknown): boolean {
  if (!(error instanceof LocalServerError) || error.httpStatus !== 404 || isSessionOwnershipMismatchError(error))
    return false;
  const { code, errorCode, errorType, data, message } = error;
  const reason = isRecord(data) ? data["failure_code"] : undefined;
  return [code, errorCode, errorType, reason].some((word) => GONE_CODES.includes(word)) || GONE_WORDS.test(message);
}

/** Whether the device said that the conversation belongs to somebody else. */
export function isSessionOwnershipMismatchError(error: unknown): boolean {
  if (!(error instanceof LocalServerError)) return false;
  const reason = isRecord(error.data) ? error.data["failure_code"] : undefined;
  return [error.code, error.errorCode, error.errorType, reason].includes("session_ownership_mismatch");
}

/** The conversations that the user of this window deletes right now. */
export const beingDeleted = new Set<string>();

/** The page leads away from the conversation, if it is shown. */
export const withRouteRecovery = (ids: readonly string[], sessionId: string): readonly string[] =>
  [...ids.filter((id) => id !== sessionId), sessionId].slice(-MOST_RECOVERIES);

/** Who comes upon a conversation that is known to be gone, such as by an old link, is led away each time. */
export const leadAwayFrom = (sessionId: string): void =>
  useChatStore.setState(({ sessionRouteRecoveryIds }) => ({
    sessionRouteRecoveryIds: withRouteRecovery(sessionRouteRecoveryIds, sessionId),
  }));

/** The device has proven that it doesn't have the conversation. */
export const markConversationUnavailable = (sessionId: string): void =>
  useChatStore.setState((state) => {
    const denials = putDenial(state, sessionId);
    const isShown = state.activeConversationId === sessionId;
    const revisions = state.connectorOverrideRevisionByConv;
    return {
      ...(denials ? { historyLoadFailureByConv: denials } : overflowPatch(state, sessionId)),
      ...(isShown && { loadingHistory: false }),
      connectorOverrideAuthorityByConv: without(state.connectorOverrideAuthorityByConv, sessionId),
      connectorOverrideRevisionByConv: { ...revisions, [sessionId]: (revisions[sessionId] ?? 0) + 1 },
      ...(state.pendingCreatedSession?.sessionId === sessionId && { pendingCreatedSession: null }),
      sessionRouteRecoveryIds: withRouteRecovery(state.sessionRouteRecoveryIds, sessionId),
    };
  });

/** That the conversation is gone can't be remembered, so nothing may lead to it. */
function overflowPatch(state: ChatState, sessionId: string): Partial<ChatState> {
  const lists = Object.entries(state.conversationsByAgent).map(([agentId, rows]) => [
    agentId,
    rows.filter(({ id }) => id !== sessionId),
  ]);
  return {
    historyFailureWindowOverflow: true,
    conversationsByAgent: Object.fromEntries(lists),
    ...(state.activeConversationId === sessionId && conversationActivationPatch(state, null)),
  };
}

/** The conversation exists after all. A mark that was made since is newer, and stays. */
export const confirmConversationAvailable = (sessionId: string, seen: HistoryLoadFailure): void =>
  useChatStore.setState(({ historyLoadFailureByConv: failures, sessionRouteRecoveryIds }) =>
    failures[sessionId] === seen && seen.unavailable
      ? {
          historyLoadFailureByConv: without(failures, sessionId),
          sessionRouteRecoveryIds: sessionRouteRecoveryIds.filter((id) => id !== sessionId),
        }
      : {},
  );

/** Settles when the device has shown that it has the conversation; fails otherwise. */
export async function confirmChatSession(
  client: LocalServerClient,
  agentId: string,
  sessionId: string,
  isCurrent: () => boolean,
): Promise<void> {
  const assertCurrent = () => {
    if (!isCurrent() || useChatStore.getState().historyFailureWindowOverflow)
      throw new Error("conversation_settings_context_changed");
  };
  assertCurrent();
  const { id, agent_id: owner = agentId } = await client.getChatSession(agentId, sessionId, { timeoutMs: PATIENCE_MS });
  assertCurrent();
  if (id !== sessionId || owner !== agentId) throw new Error("conversation_settings_scope_mismatch");
}
