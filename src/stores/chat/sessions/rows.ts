import { conversationActivationPatch } from "../activation.ts";
import { withComposerAttachments } from "../composer-attachments.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { ChatState, DeletedChat } from "../state.ts";
import { mapChanged } from "#src/utils/chat/timeline/changes.ts";
import { without } from "#src/utils/without.ts";

/** Changes a conversation in its agent's list; nothing when it isn't listed, or stays as it is. */
export function conversationPatch(
  { conversationsByAgent }: ChatState,
  agentId: string,
  sessionId: string,
  change: (conversation: Conversation) => Conversation,
): Partial<ChatState> {
  const listed = conversationsByAgent[agentId] ?? [];
  const changed = mapChanged([...listed], (row) => (row.id === sessionId ? change(row) : row));
  if (changed.every((row, at) => row === listed[at])) return {};
  return { conversationsByAgent: { ...conversationsByAgent, [agentId]: changed } };
}

/**
 * What is left when a conversation is gone from the device for good: nothing of it, and no list brings it back. Only what
 * was written in it stays where it is still `deleted` in sight.
 */
export function deletionPatch(state: ChatState, sessionId: string, deleted?: DeletedChat): Partial<ChatState> {
  const isShown = state.activeConversationId === sessionId;
  const turnIdBySession = new Map(state.turnIdBySession);
  turnIdBySession.delete(sessionId);
  const lists = Object.entries(state.conversationsByAgent).map(([agentId, rows]) => [
    agentId,
    rows.some(({ id }) => id === sessionId) ? rows.filter(({ id }) => id !== sessionId) : rows,
  ]);
  const remembered = Object.entries(state.lastConversationIdByAgent).filter(([, id]) => id !== sessionId);
  const failure = state.historyLoadFailureByConv[sessionId];
  return {
    conversationsByAgent: Object.fromEntries(lists),
    lastConversationIdByAgent: Object.fromEntries(remembered),
    locallyDeletedSessionIds: [...state.locallyDeletedSessionIds.filter((id) => id !== sessionId), sessionId],
    turnIdBySession,
    isTyping: turnIdBySession.size > 0,
    messagesByConv: without(state.messagesByConv, sessionId),
    messageQueue: without(state.messageQueue, sessionId),
    pendingCronBySession: without(state.pendingCronBySession, sessionId),
    pendingQuotesByConv: without(state.pendingQuotesByConv, sessionId),
    ...(deleted
      ? { deletedInSight: { ...state.deletedInSight, [sessionId]: deleted } }
      : withComposerAttachments(state, sessionId, []).patch),
    ...(!failure?.unavailable && {
      historyLoadFailureByConv: without(state.historyLoadFailureByConv, sessionId),
    }),
    ...(isShown && { ...conversationActivationPatch(state, null), loadingHistory: false }),
  };
}
