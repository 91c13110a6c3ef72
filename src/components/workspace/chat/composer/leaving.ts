import { create } from "zustand";
import type { MessageAttachment, QuotedRef } from "#src/utils/chat/timeline/records.ts";

/**
 * A message on its way from a composer into its conversation. Its composer keeps all of it until then, as neither a
 * refusal nor a crash may lose it, but doesn't show it any more.
 */
export type LeavingMessage = {
  composer: string;
  /** The chat in which it was written. */
  place: string;
  text: string;
  files: readonly MessageAttachment[];
  quotes: readonly QuotedRef[];
};

/** Names a chat also before it exists, when all such chats with an agent share a composer. */
export const placeOfChat = (agentId: string, conversationId: string | null, blankChat: number): string =>
  `${agentId} ${conversationId ?? blankChat}`;

/** In the order in which this window sends them. */
export const useLeaving = create<{ messages: readonly LeavingMessage[] }>(() => ({ messages: [] }));

export const isLeaving = (composer: string): boolean =>
  useLeaving.getState().messages.some((one) => one.composer === composer);

/** The result takes it out again. */
export function addLeaving(message: LeavingMessage): () => void {
  useLeaving.setState(({ messages }) => ({ messages: [...messages, message] }));
  return () => useLeaving.setState(({ messages }) => ({ messages: messages.filter((one) => one !== message) }));
}
