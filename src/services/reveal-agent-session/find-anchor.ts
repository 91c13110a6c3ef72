import type { ChatAccess, ChatHistoryPage, LocalServerClient } from "./chat-access.ts";

const PAGE_SIZE = 100;
const MOST_PAGES = 100;

/** The agent's message of a turn, once it is loaded. */
export const loadedTurnMessage = (chat: ChatAccess, conversationId: string, turnId: string) =>
  chat.messages(conversationId).find((message) => message.role === "agent" && message.turnId === turnId);

const turnIn = ({ messages }: ChatHistoryPage, turnId: string) => {
  const ofTurn = messages.filter((message) => message.turn_id === turnId);
  return ofTurn.find(({ role }) => role === "assistant") ?? ofTurn[0];
};

/** The history id at which the conversation has to open so that it shows the turn; undefined when none is found. */
export async function findAgentSessionAnchorMessageId(
  chat: ChatAccess,
  target: { agentId: string; conversationId: string; turnId: string },
  client: LocalServerClient | undefined,
  check: () => void,
): Promise<number | undefined> {
  const { agentId, conversationId, turnId } = target;
  const loaded = /^hist-(\d+)$/.exec(loadedTurnMessage(chat, conversationId, turnId)?.id ?? "");
  if (loaded) return Number(loaded[1]);
  if (!client) return undefined;
  let before: number | undefined;
  for (let pages = 0; pages < MOST_PAGES; pages++) {
    check();
    const page = await client.getChatSessionHistory(agentId, conversationId, {
      limit: PAGE_SIZE,
      ...(before !== undefined && { before }),
    });
    check();
    const found = turnIn(page, turnId)?.id;
    if (found !== undefined) return found;
    if (!page.has_more || page.oldest_id === undefined || page.oldest_id === before) return undefined;
    before = page.oldest_id;
  }
  return undefined;
}
