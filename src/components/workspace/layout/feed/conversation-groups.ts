import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";

export type ConversationGroups = Record<"pinned" | "today" | "week" | "earlier", readonly Conversation[]>;

/** Equal session ids of two agents are two conversations. */
export const conversationKey = ({ agentId, id }: Pick<Conversation, "agentId" | "id">): string => `${agentId}:${id}`;

/** Sorts the conversations of all agents, the latest first, into the groups of the rail. */
export function groupConversations(
  byAgent: Readonly<Record<string, readonly Conversation[]>>,
  startOfToday: number,
): ConversationGroups {
  const startOfWeek = startOfDay(startOfToday, -6);
  const groups = { pinned: [], today: [], week: [], earlier: [] } as Record<keyof ConversationGroups, Conversation[]>;
  for (const conversation of Object.values(byAgent).flat()) {
    const { isPinned, updatedAt } = conversation;
    if (isPinned) groups.pinned.push(conversation);
    else if (updatedAt >= startOfToday) groups.today.push(conversation);
    else if (updatedAt >= startOfWeek) groups.week.push(conversation);
    else groups.earlier.push(conversation);
  }
  for (const group of Object.values(groups)) group.sort((a, b) => b.updatedAt - a.updatedAt);
  return groups;
}
