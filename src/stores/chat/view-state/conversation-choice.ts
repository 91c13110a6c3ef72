import { isCronTaskSessionId } from "#shared/chat-protocol.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";

/** The conversation to show when an agent's chat opens: the one last shown, else the latest that a person began. */
export function pickConversationToRestore(
  conversations: readonly Conversation[],
  lastConversationId?: string | null,
): Conversation | null {
  const last = conversations.find(({ id }) => id === lastConversationId);
  if (last) return last;
  let latest: Conversation | null = null;
  for (const conversation of conversations) {
    if (isCronTaskSessionId(conversation.id)) continue;
    if (!latest || conversation.updatedAt > latest.updatedAt) latest = conversation;
  }
  return latest;
}
