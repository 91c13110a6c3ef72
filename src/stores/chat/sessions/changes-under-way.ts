import type { Conversation } from "#src/utils/chat/converters/conversation.ts";

export type ConversationChange = Partial<
  Pick<Conversation, "title" | "titleSource" | "titleRenamePending" | "isPinned" | "isRead">
>;

/** What the user has changed and the device hasn't confirmed yet, the latest last. */
const underWay = new Set<{ sessionId: string; change: ConversationChange }>();

/** A list that the device read before a change mustn't undo it. */
export function changesUnderWay(sessionId: string): ConversationChange {
  return [...underWay].reduce((all, one) => (one.sessionId === sessionId ? { ...all, ...one.change } : all), {});
}

/** The result ends it. */
export function beginChange(sessionId: string, change: ConversationChange): () => void {
  const own = { sessionId, change };
  underWay.add(own);
  return () => underWay.delete(own);
}
