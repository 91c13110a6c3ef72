import { isSequence } from "#shared/chat-protocol.ts";
import { pageBatch } from "#src/utils/chat/converters/history.ts";
import { useChatStore } from "../store.ts";
import { historyMessageIncludesSourceId } from "#src/utils/chat/timeline/history-sources.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { agentIdForConversation } from "../turns.ts";
import { keepAtHand } from "./at-hand.ts";
import { foldHistory, keepWatermark, watermarkOf } from "./fold.ts";
import { load } from "./loads.ts";
import { loadTail, PAGE } from "./tail.ts";

/**
 * Goes to a message, however old. True when it is there. `messageId` is the message's own or that of its stored row,
 * with or without "hist-".
 */
export async function loadAroundMessage(convId: string, messageId: string): Promise<boolean> {
  if (highlight(convId, messageId)) return true;
  const [agentId, around] = [agentIdForConversation(convId), Number(messageId.replace(STORED, ""))];
  if (!agentId || !isSequence(around)) return false;
  const outcome = await load({
    kind: "window",
    agentId,
    convId,
    ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: PAGE, around }),
    take: (page) => foldHistory(convId, (messages, window) => reduce(messages, pageBatch(page, "around", window))),
  });
  if (outcome === "outdated") await loadTail(agentId, convId);
  else if (outcome === "loaded") {
    keepAtHand(convId);
    void learnWatermark(agentId, convId);
  }
  return highlight(convId, messageId);
}

const STORED = /^hist-/;

/** Marks the message, if it is there. */
function highlight(convId: string, messageId: string): boolean {
  const rowId = `hist-${messageId.replace(STORED, "")}`;
  const found = useChatStore
    .getState()
    .messagesByConv[convId]?.find(
      (message) => message.id === messageId || historyMessageIncludesSourceId(message, rowId),
    );
  if (found) useChatStore.setState({ searchAnchorActive: true, highlightMessageId: found.id, loadingHistory: false });
  return found !== undefined;
}

/** A page from the past doesn't tell how far the conversation has come; its newest message does. */
async function learnWatermark(agentId: string, convId: string): Promise<void> {
  if (useChatStore.getState().historyDeltaCursorByConv[convId]) return;
  await load({
    kind: "delta",
    agentId,
    convId,
    ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: 1 }),
    take: (page) => keepWatermark(convId, watermarkOf(page.messages)),
  });
}
