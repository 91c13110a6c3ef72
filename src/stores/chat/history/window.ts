import type { HistoryWatermark } from "#shared/chat-history.ts";
import { isSequence } from "#shared/chat-protocol.ts";
import { isRecord } from "#shared/readers.ts";
import type { ChatHistoryDelta, ChatHistoryPage } from "#src/services/local-server/index.ts";
import { conversationActivationPatch } from "../activation.ts";
import { pageBatch, reduceDelta, tailBatch } from "../converters/history.ts";
import { unprovenMessageIds } from "../delivery/receipts.ts";
import { recentlyEndedTurnIds } from "../endings/ended-turns.ts";
import { forgetVanishedRetractions } from "../endings/retracted-turns.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { historyMessageIncludesSourceId, placeInHistory } from "../timeline/history-sources.ts";
import type { Message } from "../timeline/records.ts";
import { reduce } from "../timeline/reduce.ts";
import { windowGaps } from "../timeline/window.ts";
import { agentIdForConversation, getTurnIdForConv, turnToUserMsg } from "../turns.ts";
import { without } from "../without.ts";
import { foldHistory, keepWatermark, watermarkOf } from "./fold.ts";
import { recordFailure } from "./failures.ts";
import { load, type LoadOptions } from "./loads.ts";
import { keptReclaimedTurnForSnapshot, settleKeptReclaimedTurn } from "./reclaimed-turns.ts";

export const PAGE = 50;
const DELTA = 200;
/** After more changes than these the newest page is the shorter way. */
const MOST_DELTAS = 3;
const MOST_TRIES = 3;

/** Shows the newest messages of a conversation, or what changed in it since it was shown. True when it is right. */
export async function loadChatSessionHistory(
  agentId: string,
  convId: string,
  options: LoadOptions = {},
): Promise<boolean> {
  const { messagesByConv, historyDeltaCursorByConv } = useChatStore.getState();
  const messages = messagesByConv[convId];
  // Who reads in the past stays there.
  const isInPast = messages !== undefined && windowGaps(messages).newerAfter !== undefined;
  const isThere = isInPast || (messages !== undefined && historyDeltaCursorByConv[convId] !== undefined);
  if (!options.preserveActiveConversation)
    useChatStore.setState((state) => ({
      ...(state.activeConversationId !== convId && conversationActivationPatch(state, convId)),
      loadingHistory: !isThere,
    }));
  const overflow = chatFlows.pendingCronOverflow(convId);
  const isRight = await (isThere && !options.forceTail ? catchUp : loadTail)(agentId, convId, options);
  if (isRight) chatFlows.maybeFlushCronAfterHistory(convId, overflow);
  if (isRight && !options.preserveActiveConversation) markShownAsRead(agentId, convId);
  return isRight;
}

/** Who opens a conversation has seen what is new in it. */
function markShownAsRead(agentId: string, convId: string): void {
  const { activeConversationId, conversationsByAgent } = useChatStore.getState();
  const isUnread = conversationsByAgent[agentId]?.some(({ id, isRead }) => id === convId && isRead === false);
  if (isUnread && activeConversationId === convId) void chatFlows.markConversationRead(agentId, convId);
}

export async function loadIncrementalHistory(convId: string): Promise<void> {
  const agentId = agentIdForConversation(convId);
  if (agentId) await loadChatSessionHistory(agentId, convId, { preserveActiveConversation: true });
}

async function loadTail(agentId: string, convId: string, options: LoadOptions): Promise<boolean> {
  for (let attempt = 0; attempt < MOST_TRIES; attempt++) {
    const outcome = await load({
      kind: "window",
      agentId,
      convId,
      options,
      ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: PAGE, signal: options.signal }),
      take: (page) => showTail(convId, page),
    });
    if (outcome !== "outdated") return outcome === "loaded";
  }
  recordFailure(convId, undefined);
  return false;
}

function showTail(convId: string, page: ChatHistoryPage): void {
  const { activeConversationId, historyLoadFailureByConv } = useChatStore.getState();
  foldHistory(
    convId,
    (messages, window) => {
      const batch = tailBatch(page, window);
      const kept = keptReclaimedTurnForSnapshot(convId, batch.snapshot, messages, batch.activeTurn?.turnId);
      const flushedCron = chatFlows.flushedCronOrder(convId);
      const next = reduce(messages, {
        ...batch,
        live: {
          sendingMessageIds: messagesOnTheirWay(convId),
          recentlyEndedTurnIds: recentlyEndedTurnIds(),
          ...(kept !== undefined && { keptReclaimedTurnId: kept }),
          ...(flushedCron && { flushedCron }),
        },
      });
      return kept === undefined ? next : settleKeptReclaimedTurn(convId, kept, next);
    },
    {
      historyLoadFailureByConv: without(historyLoadFailureByConv, convId),
      ...(activeConversationId === convId && { loadingHistory: false }),
    },
  );
  forgetVanishedRetractions(
    convId,
    page.messages.map(({ id = Infinity }) => id),
  );
  keepWatermark(convId, watermarkOf(page.messages) ?? { updated_seq: 0, row_key: 0 });
  chatFlows.rebindFlushedCronAnchor(convId);
}

function messagesOnTheirWay(convId: string): Set<string> {
  const starter = turnToUserMsg.get(getTurnIdForConv(convId) ?? "")?.msgId;
  return new Set([...unprovenMessageIds(convId), ...(starter === undefined ? [] : [starter])]);
}

async function catchUp(agentId: string, convId: string, options: LoadOptions): Promise<boolean> {
  for (let page = 0; page < MOST_DELTAS; page++) {
    const since = useChatStore.getState().historyDeltaCursorByConv[convId];
    if (!since) return true;
    let isMore = false;
    const outcome = await load({
      kind: "delta",
      agentId,
      convId,
      options,
      ask: (client) =>
        client.getChatSessionHistoryDelta(agentId, convId, { since, rowsLimit: DELTA, signal: options.signal }),
      take: (delta) => {
        isMore = delta.truncated;
        // What is left comes with the next answer.
        foldHistory(convId, (messages, window) =>
          reduceDelta(messages, { ...shownPartOf(delta, messages), truncated: false }, window),
        );
        keepWatermark(convId, nextOf(delta) ?? watermarkOf([...delta.messages, ...delta.activities]));
      },
    });
    if (outcome === "outdated") break;
    if (outcome !== "loaded") return false;
    if (!isMore) return true;
  }
  return loadTail(agentId, convId, options);
}

function nextOf({ next }: ChatHistoryDelta): HistoryWatermark | undefined {
  if (!isRecord(next)) return undefined;
  const { updated_seq, row_key } = next;
  return isSequence(updated_seq) && isSequence(row_key) ? { updated_seq, row_key } : undefined;
}

/** Rows of turns that the list has left out stay out: they come with their page. */
function shownPartOf(delta: ChatHistoryDelta, messages: readonly Message[]): ChatHistoryDelta {
  const { older, newerAfter } = windowGaps(messages);
  if (!older && !newerAfter) return delta;
  const turnIds = new Set(messages.map(({ turnId }) => turnId));
  const first = messages.map(placeInHistory).find((place) => place !== undefined) ?? 0;
  const last = newerAfter ? (placeInHistory(newerAfter) ?? Infinity) : Infinity;
  const isShown = ({ id = 0, turn_id }: ChatHistoryDelta["messages"][number]) =>
    (turn_id !== undefined && turnIds.has(turn_id)) || (id > first && id < last);
  return { ...delta, messages: delta.messages.filter(isShown), activities: delta.activities.filter(isShown) };
}

/**
 * Goes to a message, however old. True when it is there. `messageId` is the message's own or that of its stored row,
 * with or without "hist-".
 */
export async function loadAroundMessage(convId: string, messageId: string): Promise<boolean> {
  const rowId = `hist-${messageId.replace(/^hist-/, "")}`;
  const highlight = () => {
    const found =
      useChatStore.getState().messagesByConv[convId]?.find(({ id }) => id === messageId || id === rowId) ??
      messageOfRow(convId, rowId);
    if (found) useChatStore.setState({ searchAnchorActive: true, highlightMessageId: found.id, loadingHistory: false });
    return found !== undefined;
  };
  const [agentId, around] = [agentIdForConversation(convId), Number(rowId.slice(5))];
  if (highlight() || !agentId || !isSequence(around)) return highlight();
  const outcome = await load({
    kind: "window",
    agentId,
    convId,
    ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: PAGE, around }),
    take: (page) => foldHistory(convId, (messages, window) => reduce(messages, pageBatch(page, "around", window))),
  });
  if (outcome === "outdated") return loadTail(agentId, convId, {}).then(highlight);
  if (outcome === "loaded") void learnWatermark(agentId, convId);
  return highlight();
}

const messageOfRow = (convId: string, rowId: string) =>
  useChatStore.getState().messagesByConv[convId]?.find((message) => historyMessageIncludesSourceId(message, rowId));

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
