import { useEffect, useState } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { TextActivity, ThinkingActivity } from "#src/utils/chat/timeline/records.ts";
import { useTurn } from "./surroundings.ts";

/**
 * The row with all its words. Neither the conversation nor the turn is drawn anew for each of them, so what shows them
 * listens for itself.
 */
export function useGrowingRow<Row extends TextActivity | ThinkingActivity>(listed: Row): Row {
  const { messageId, sessionId } = useTurn();
  return useChatStore(({ messagesByConv }) => {
    if (listed.status !== "streaming") return listed;
    const turn = messagesByConv[sessionId ?? ""]?.findLast(({ id }) => id === messageId);
    const row = turn?.activities?.findLast(({ id }) => id === listed.id);
    return row?.kind === listed.kind ? (row as Row) : listed;
  });
}

/** What of a reply has streamed in by now. Once it has been withdrawn that is nothing. */
export const useStreamingText = (messageId: string, fallback = ""): string =>
  useChatStore(({ streamingByMsgId }) => streamingByMsgId[messageId] ?? fallback);

/**
 * How often the reply has started over. The withdrawal and the first new words can reach the screen together, so the
 * text alone doesn't tell.
 */
export function useStreamingResetVersion(messageId: string, scope: string | undefined, active: boolean): number {
  const identity = JSON.stringify([messageId, scope]);
  const [seen, setSeen] = useState({ identity, resets: 0 });
  useEffect(() => {
    if (!active || scope === undefined) return undefined;
    return useChatStore.subscribe(({ streamingByMsgId: now }, { streamingByMsgId: before }) => {
      if (now === before || now[messageId] !== "") return;
      setSeen((held) => ({ identity, resets: held.identity === identity ? held.resets + 1 : 1 }));
    });
  }, [messageId, scope, active, identity]);
  return seen.identity === identity ? seen.resets : 0;
}
