import { BoundedMap } from "#shared/bounded-map.ts";
import { chatFlows } from "../flows.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { LiveKnowledge } from "#src/utils/chat/timeline/batches.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { agentIdForConversation, getTurnIdForConv } from "../turns.ts";
import { without } from "#src/utils/without.ts";
import { markPendingCronOverflow, retryPendingCronOverflowHistory } from "./overflow.ts";

/*
 * Scheduled tasks report into chats. A report that comes while the agent answers waits for the answer, so that it never
 * stands in the middle of it or before it.
 */

const MOST_PARKED = 50;

type FlushedOrder = NonNullable<LiveKnowledge["flushedCron"]>;
/** By conversation: behind which message the reports went, so that stored history puts them there again. */
const flushedOrders = new BoundedMap<string, FlushedOrder>();

export const flushedCronOrder = (convId: string): FlushedOrder | undefined => flushedOrders.get(convId);

export const sessionHoldsCronQueue = (convId: string): boolean =>
  getTurnIdForConv(convId) !== null ||
  chatFlows.isConcurrentTurnBlocked(convId) ||
  chatFlows.isWaitingForCronFlush(convId);

/** Keeps a report until the running turn has ended. */
export function parkCronMessage(convId: string, message: Message): void {
  const parked = useChatStore.getState().pendingCronBySession[convId] ?? [];
  if (parked.some(({ id }) => id === message.id)) return;
  if (parked.length >= MOST_PARKED) return markPendingCronOverflow(convId);
  useChatStore.setState(({ pendingCronBySession }) => ({
    pendingCronBySession: { ...pendingCronBySession, [convId]: [...parked, message] },
  }));
}

/** Shows what was held back, once nothing runs in the conversation. */
export function flushPendingCronMessages(convId: string): void {
  if (!convId || sessionHoldsCronQueue(convId)) return;
  const parked = useChatStore.getState().pendingCronBySession[convId] ?? [];
  if (parked.length > 0) {
    useChatStore.setState((state) => flushPatch(state, convId, parked));
    tellOfNews(convId, parked.at(-1)?.content ?? "");
  }
  retryPendingCronOverflowHistory(convId);
}

function flushPatch(state: ChatState, convId: string, parked: readonly Message[]): Partial<ChatState> {
  const ids = parked.map(({ id }) => id);
  const before = state.messagesByConv[convId] ?? [];
  const others = before.filter(({ id }) => !ids.includes(id));
  const last = others.at(-1);
  flushedOrders.set(convId, {
    ids,
    ...(last && { afterMsgId: last.id }),
    ...(last?.turnId !== undefined && { afterTurnId: last.turnId }),
  });
  // Stored history may have brought some of them already.
  const shown = parked.map((message) => before.find(({ id }) => id === message.id) ?? message);
  return {
    pendingCronBySession: without(state.pendingCronBySession, convId),
    messagesByConv: { ...state.messagesByConv, [convId]: [...others, ...shown] },
  };
}

function tellOfNews(convId: string, content: string): void {
  const agentId = agentIdForConversation(convId);
  const listed = agentId ? useChatStore.getState().conversationsByAgent[agentId] : undefined;
  if (content && listed?.some(({ id }) => id === convId)) chatFlows.markConversationActivity(agentId, convId, content);
}

/** A stored row has taken the place of the message behind which the reports stand. */
export function rebindFlushedCronAnchor(convId: string): void {
  const order = flushedOrders.get(convId);
  if (!order?.afterTurnId) return;
  const messages = useChatStore.getState().messagesByConv[convId] ?? [];
  const others = messages.filter(({ id }) => !order.ids.includes(id));
  if (others.some(({ id }) => id === order.afterMsgId)) return;
  const anchor = others.findLast(({ turnId }) => turnId === order.afterTurnId);
  if (anchor) flushedOrders.set(convId, { ...order, afterMsgId: anchor.id });
}

export function clearFlushedOrders(convId?: string): void {
  if (convId === undefined) flushedOrders.clear();
  else flushedOrders.delete(convId);
}
