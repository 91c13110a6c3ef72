import { useMemo } from "react";
import { useSeenConversations } from "#src/components/workspace/chat/surface/use-seen-conversation.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { newestFirst, OFFICE_HISTORY_SESSION_LIMIT } from "../history/replies.ts";
import { chatStore, useWhileShown } from "../while-shown.ts";

/** By agent, the conversations with something that nobody has read: the same that have it everywhere. */
export type OfficeNews = ReadonlyMap<string, readonly Conversation[]>;

/** What comes in while an agent's window is open is read. */
export function useOfficeNews(agents: readonly OfficeAgent[], openAgentIds: readonly string[]): OfficeNews {
  const conversations = useWhileShown(chatStore, (state) => state.conversationsByAgent);
  return useMemo(() => {
    const unread = (id: string) => (conversations[id] ?? []).filter(({ isRead }) => isRead === false);
    return new Map(agents.map(({ id }) => [id, openAgentIds.includes(id) ? [] : unread(id)]));
  }, [agents, conversations, openAgentIds]);
}

/** How what nobody has read has ended: a failure counts more than an answer. Who has stopped a turn knows of it. */
export function endingOfNews(news: readonly Conversation[] = []): "error" | "done" | undefined {
  if (news.some(({ ending }) => ending === "replyFailed")) return "error";
  return news.some(({ ending }) => ending !== "aborted") ? "done" : undefined;
}

/** What an agent's window shows while somebody looks has been read, wherever else one looks afterwards. */
export function useReadHere(agentId: string, isShown: boolean): void {
  const conversations = useWhileShown(chatStore, (state) => state.conversationsByAgent[agentId]);
  const shown = isShown ? newestFirst(conversations ?? []).slice(0, OFFICE_HISTORY_SESSION_LIMIT) : [];
  useSeenConversations(shown.map(({ id }) => id));
}
