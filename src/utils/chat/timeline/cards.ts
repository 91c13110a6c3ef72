import { sameData, withChanges } from "./changes.ts";
import type { AttachmentUpsert } from "./batches.ts";
import type { ChatAttachment, Message } from "./records.ts";

/** A known card is replaced in its place, a new one goes last. */
export function upsertChatAttachment(cards: ChatAttachment[] | undefined, card: ChatAttachment): ChatAttachment[] {
  const at = cards?.findIndex(({ id }) => id === card.id) ?? -1;
  if (!cards || at < 0) return [...(cards ?? []), card];
  return sameData(cards[at], card) ? cards : cards.with(at, card);
}

export function mergeAttachmentUpserts(messages: Message[], upserts: readonly AttachmentUpsert[]): Message[] {
  let next = messages;
  for (const upsert of upserts) {
    const host = hostOfCard(next, upsert);
    if (!host) continue;
    const changed = withChanges(host, {
      chatAttachments: upsertChatAttachment(host.chatAttachments, upsert.attachment),
    });
    if (changed !== host) next = next.with(next.indexOf(host), changed);
  }
  return next;
}

/** Only a host that is certain takes a card: none is made for it, and no card moves from one host to another. */
function hostOfCard(messages: Message[], { attachment, turnId, hostId }: AttachmentUpsert): Message | undefined {
  if (turnId === undefined) {
    return hostId === undefined ? undefined : knownAttachmentReplayHost(messages, attachment.id, hostId);
  }
  if (turnId === "") return undefined;
  const candidates = messages.filter(
    (message) =>
      message.role === "agent" &&
      (hostId === undefined || message.id === hostId) &&
      (message.turnId === turnId || (hostId !== undefined && message.turnId === undefined)),
  );
  return candidates.length === 1 ? candidates[0] : undefined;
}

/** The one host that may take a card again whose turn the replay didn't name. */
export function knownAttachmentReplayHost(messages: Message[], cardId: string, hostId?: string): Message | undefined {
  const carriers = messages.filter((message) => message.chatAttachments?.some(({ id }) => id === cardId));
  const [carrier] = carriers;
  if (!carrier || carriers.length > 1 || carrier.role !== "agent") return undefined;
  if (hostId !== undefined && carrier.id !== hostId) return undefined;
  return messages.filter(({ id }) => id === carrier.id).length === 1 ? carrier : undefined;
}
