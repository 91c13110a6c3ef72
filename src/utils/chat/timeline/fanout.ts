import type { Message } from "./records.ts";

type MessagesByConversation = Readonly<Record<string, Message[]>>;

/** Raises how far a message has followed its turn. Only ever rises. */
export function applyFanoutInto<Conversations extends MessagesByConversation>(
  conversations: Conversations,
  messageId: string,
  { convId, fanoutSeq }: { convId: string; fanoutSeq: number },
): Conversations {
  const messages = conversations[convId];
  const at = messages?.findLastIndex(({ id }) => id === messageId) ?? -1;
  const message = messages?.[at];
  if (!messages || !message || (message.lastFanoutSeq ?? -1) >= fanoutSeq) return conversations;
  return { ...conversations, [convId]: messages.with(at, { ...message, lastFanoutSeq: fanoutSeq }) };
}
