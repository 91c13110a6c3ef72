import { useEffect, useEffectEvent, useMemo, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import {
  collectOfficeAgentReplyHistory,
  mergeOfficeAgentReplyMessages,
  newestFirst,
  OFFICE_HISTORY_SESSION_LIMIT,
  type OfficeReplyLine,
  readOfficeAgentReplyHistory,
} from "./replies.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { chatStore, useWhileShown } from "../while-shown.ts";

/** What was said with an agent: what this window has, and what the device remembers. */
export function useOfficeReplyHistory({ id: agentId, state }: Pick<OfficeAgent, "id" | "state">): {
  lines: readonly OfficeReplyLine[];
  isLoading: boolean;
} {
  const client = useLocalServerClient();
  const [remote, setRemote] = useState<{ agentId: string; lines: readonly OfficeReplyLine[] }>();
  const conversations = useWhileShown(chatStore, (state) => state.conversationsByAgent);
  const messages = useWhileShown(chatStore, (state) => state.messagesByConv);
  // Of chats that aren't open here only the device knows what was said since. A question comes before its chat has changed.
  const elsewhere = newestFirst(conversations[agentId] ?? [])
    .slice(0, OFFICE_HISTORY_SESSION_LIMIT)
    .flatMap(({ id, updatedAt, lastMessage }) => (messages[id] ? [] : `${id} ${updatedAt} ${lastMessage}`))
    .join("\n");
  const news = `${state === "clarify"} ${elsewhere}`;
  const read = useEffectEvent((client: LocalServerClient, agentId: string, _news: string) => {
    const { isOver, end } = ownLife();
    readOfficeAgentReplyHistory(client, agentId).then(
      (lines) => !isOver() && setRemote({ agentId, lines }),
      (error: unknown) => {
        console.warn("[agent-office] what was said before didn't come:", error);
        if (!isOver()) setRemote((last) => (last?.agentId === agentId ? last : { agentId, lines: [] }));
      },
    );
    return end;
  });
  useEffect(() => client && read(client, agentId, news), [client, agentId, news]);
  const known = remote?.agentId === agentId ? remote.lines : undefined;
  const lines = useMemo(
    () => mergeOfficeAgentReplyMessages(known ?? [], collectOfficeAgentReplyHistory(agentId, conversations, messages)),
    [known, agentId, conversations, messages],
  );
  return { lines, isLoading: client !== undefined && known === undefined };
}
