import { create } from "zustand";
import type { MessageAttachment, QuotedRef } from "#src/stores/chat/timeline/records.ts";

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

type SentText = Pick<LeavingMessage, "composer" | "text">;
type Leaving = {
  /** In the order in which they were sent. */
  messages: readonly LeavingMessage[];
  /** What other windows are sending out of the drafts that all share. */
  elsewhere: readonly SentText[];
};
export const useLeaving = create<Leaving>(() => ({ messages: [], elsewhere: [] }));

export const leavingTexts = (composer: string, { messages, elsewhere } = useLeaving.getState()): string[] =>
  [...elsewhere, ...messages].filter((one) => one.composer === composer).map(({ text }) => text);

/** The result takes it out again. */
export function addLeaving(message: LeavingMessage): () => void {
  useLeaving.setState(({ messages }) => ({ messages: [...messages, message] }));
  return () => useLeaving.setState(({ messages }) => ({ messages: messages.filter((one) => one !== message) }));
}

/** The draft of a composer as it is stored: its messages on their way, and behind them what it shows. */
export function withLeaving(leaving: readonly string[], typed: string): string {
  return [...leaving, ...(typed ? [typed] : [])].join("\n");
}

/** What a composer shows. Each text is taken out once, wherever other writers have moved it. */
export function withoutLeaving(draft: string, leaving: readonly string[]): string {
  return leaving.reduce((rest, text) => {
    const at = `\n${rest}\n`.indexOf(`\n${text}\n`);
    if (at < 0) return rest;
    const [before, behind] = [rest.slice(0, Math.max(at - 1, 0)), rest.slice(at + text.length + 1)];
    return before && behind ? `${before}\n${behind}` : before || behind;
  }, draft);
}
