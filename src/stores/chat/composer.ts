import {
  chatAttachmentRoom,
  CONTEXT_CHAT_ATTACHMENT_LIMIT,
  isChatAttachmentLimited,
  notifyChatAttachmentLimit,
} from "./attachments.ts";
import { MESSAGE_ATTACHMENT_LIMIT } from "#src/utils/chat/converters/stored-parts.ts";
import type { ChatEntryId } from "#src/utils/chat/chat-entry-registry.ts";
import {
  composerAttachmentsOf,
  isSameAttachment,
  stagedAttachment,
  swappedComposer,
  withComposerAttachments,
} from "./composer-attachments.ts";
import { MAX_QUOTES, normalizeQuotedRefs, quoteStableId } from "#src/utils/chat/converters/quotes.ts";
import type { ChatState, SetChat } from "./state.ts";
import type { MessageAttachment, QuotedRef } from "#src/utils/chat/timeline/records.ts";

type Attachments = readonly MessageAttachment[];

/** What is chosen for the next message, in each composer of the window. */
export function composerActions(set: SetChat, get: () => ChatState) {
  function addPendingAttachment(attachment: MessageAttachment): void {
    set(({ pendingAttachments }) => ({ pendingAttachments: [...pendingAttachments, attachment] }));
  }

  function addPendingAttachments(
    attachments: Attachments,
    { entryId }: { entryId?: ChatEntryId } = {},
  ): { added: number; overflow: number } {
    const { pendingAttachments } = get();
    const limit = isChatAttachmentLimited(entryId) ? CONTEXT_CHAT_ATTACHMENT_LIMIT : MESSAGE_ATTACHMENT_LIMIT;
    const kept = attachments.slice(0, chatAttachmentRoom(pendingAttachments.length, limit));
    const overflow = attachments.length - kept.length;
    if (kept.length > 0) set({ pendingAttachments: [...pendingAttachments, ...kept] });
    if (overflow > 0) notifyChatAttachmentLimit(kept.length);
    return { added: kept.length, overflow };
  }

  function removePendingAttachment(index: number): void {
    set(({ pendingAttachments }) => ({ pendingAttachments: pendingAttachments.toSpliced(index, 1) }));
  }

  /** Another composer is shown. The answer names the files that none keeps; the caller removes their uploads. */
  function swapComposerAttachments(nextKey: string | null): Attachments {
    const { patch, evicted } = swappedComposer(get(), nextKey);
    set(patch);
    return evicted;
  }

  /** What the composer holds goes into a message. */
  function takeComposerAttachments(key: string): Attachments {
    const state = get();
    const taken = composerAttachmentsOf(state, key);
    if (taken.length > 0) set(withComposerAttachments(state, key, []).patch);
    return taken;
  }

  /** What was chosen in one composer, or these files of it, go on in another one, however much it is. */
  function moveComposerAttachments(from: string, to: string, files?: Attachments): void {
    const held = from === to ? [] : composerAttachmentsOf(get(), from);
    const moved = files ? held.filter((one) => files.some((file) => isSameAttachment(file, one))) : held;
    if (moved.length === 0) return;
    const left = held.filter((one) => !moved.includes(one));
    set((state) => withComposerAttachments(state, from, left).patch);
    set((state) => withComposerAttachments(state, to, [...composerAttachmentsOf(state, to), ...moved]).patch);
  }

  /** Puts a file into a composer that needn't be shown. */
  function stageComposerAttachment(
    key: string,
    attachment: MessageAttachment,
    onEvicted?: (attachments: Attachments) => void,
  ): "added" | "duplicate" | "limit" {
    const state = get();
    const staged = composerAttachmentsOf(state, key);
    const { outcome, list } = stagedAttachment(staged, attachment);
    if (list === staged) return outcome;
    const { patch, evicted } = withComposerAttachments(state, key, list);
    set(patch);
    if (evicted.length > 0) onEvicted?.(evicted);
    return outcome;
  }

  function requestComposerFocus(composerKey: string): void {
    set({ composerFocusRequest: { composerKey } });
  }

  function addPendingQuote(convId: string, quote: QuotedRef): "added" | "duplicate" | "limit" | "unsupported" {
    const { pendingQuotesByConv, capabilitiesByConv } = get();
    const staged = pendingQuotesByConv[convId] ?? [];
    const id = quoteStableId(quote);
    if (id !== undefined && staged.some((one) => quoteStableId(one) === id)) return "duplicate";
    if (staged.length >= MAX_QUOTES) return "limit";
    if (staged.length > 0 && !capabilitiesByConv[convId]?.multipleQuotes) return "unsupported";
    const quotes = normalizeQuotedRefs([...staged, quote]);
    if (quotes.length <= staged.length) return "duplicate";
    set({ pendingQuotesByConv: { ...pendingQuotesByConv, [convId]: quotes } });
    return "added";
  }

  function removePendingQuote(convId: string, index: number): void {
    set(({ pendingQuotesByConv }) => {
      const { [convId]: staged = [], ...others } = pendingQuotesByConv;
      const left = staged.toSpliced(index, 1);
      return { pendingQuotesByConv: left.length > 0 ? { ...others, [convId]: left } : others };
    });
  }

  return {
    addPendingAttachment,
    addPendingAttachments,
    removePendingAttachment,
    swapComposerAttachments,
    takeComposerAttachments,
    moveComposerAttachments,
    stageComposerAttachment,
    requestComposerFocus,
    addPendingQuote,
    removePendingQuote,
  };
}
