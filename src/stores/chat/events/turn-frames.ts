import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";
import { liveBatch, liveDelta } from "#src/utils/chat/converters/live-frames-batch.ts";
import { noteRunningTurn } from "../account-events/running.ts";
import { getDeliveryReceipt } from "../delivery/receipts.ts";
import { endUnheardTurn } from "../endings/end-turn.ts";
import { isTurnRecentlyEnded } from "../endings/ended-turns.ts";
import { lookupRetractedTurn } from "../endings/retracted-turns.ts";
import { chatFlows } from "../flows.ts";
import { notifyTurnObserver } from "../observers.ts";
import { useChatStore } from "../store.ts";
import { holdFurther, holdIncrement } from "../stream-flush.ts";
import { isShown } from "#src/utils/chat/timeline/body.ts";
import type { Message, TextActivity } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { findTurnHost } from "#src/utils/chat/timeline/turn-host.ts";
import { questionOf, turnOfReply } from "#src/utils/chat/timeline/views/rows.ts";
import { noteTurn, turnRecord } from "../turn-record.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { agentIdForConversation, getTurnIdForConv, isPendingTurn, turnPatch } from "../turns.ts";
import { loadWholePage } from "./appended.ts";
import { newReply, replyOfTurn } from "./hosts.ts";
import type { Apply } from "./origin.ts";
import { markUserMessageRead, settleEndedTurn } from "./turn-end.ts";

/** Without the number that a turn has come to, nobody can tell whether all of its frames come. */
export function expectReplay(turnId: string, upTo: number | undefined): void {
  const { unnumbered, frames } = turnRecord(turnId);
  noteTurn(turnId, {
    ...(unnumbered && { unnumbered: { ...unnumbered, again: 0 } }),
    ...(upTo === undefined ? { isIncomplete: true as const } : { replayedUpTo: upTo }),
    ...(frames && { frames: { ...frames, last: -1 } }),
  });
}

/** Frames that `seq` counts. Others may carry any number, or none. */
const STREAMED: ReadonlySet<ChatFrameType> = new Set(["text.delta", "reasoning.delta", "tool.start"]);
/** Frames that take back or show what was said before them. */
const TURNING: ReadonlySet<ChatFrameType> = new Set(["text.reset", "item.started"]);

/**
 * Such a device, too, tells a turn again from its beginning, with the same frames in the same order. What they say stays
 * out; a question that they ask is still open.
 */
function saysAgain(turnId: string, { type, data, seq, fanout_seq: fanout }: ChatEvent): boolean {
  const { frames: before, unnumbered } = turnRecord(turnId);
  const isNumbered = Math.max(seq ?? -1, fanout ?? -1, before?.seq ?? -1, before?.fanout ?? -1) >= 0;
  if (isNumbered || type === "turn.end") {
    if (unnumbered) noteTurn(turnId, { unnumbered: undefined });
    return false;
  }
  const turn = unnumbered ?? { frames: [], again: Infinity };
  const frame = JSON.stringify([type, data]);
  if (turn.frames[turn.again] === frame) {
    turn.again++;
    return STREAMED.has(type) || TURNING.has(type);
  }
  turn.again = Infinity;
  turn.frames.push(frame);
  if (!unnumbered) noteTurn(turnId, { unnumbered: turn });
  return false;
}

/** False for what a resumed stream brings a second time. */
function isNew(turnId: string, { type, seq = -1, fanout_seq: fanout = -1 }: ChatEvent): boolean {
  const before = turnRecord(turnId).frames ?? { seq: -1, fanout: -1, last: -1 };
  const last = STREAMED.has(type) && seq >= 0 ? seq : before.last;
  noteTurn(turnId, {
    frames: { seq: Math.max(last, before.seq), fanout: Math.max(fanout, before.fanout), last },
    ...(fanout > Math.max(before.fanout, 0) + 1 && { isIncomplete: true as const }),
  });
  if (fanout >= 0) return fanout > before.fanout;
  if (STREAMED.has(type)) return seq < 0 || seq > before.seq;
  // Among words that stay out as repetitions these would change the ones that came after them.
  return !TURNING.has(type) || last === before.seq;
}

/** Frames that still tell something new of a turn that has ended. */
const LATE: ReadonlySet<ChatFrameType> = new Set(["turn.end", "todo.update", "attachment"]);
/** They come from work beside the answer, which may go on when the turn has ended. */
const BESIDE: ReadonlySet<ChatFrameType> = new Set(["todo.update", "attachment", "delegation.status"]);
/** The agent has begun to answer. */
const ANSWERS: ReadonlySet<ChatFrameType> = new Set([
  "typing.start",
  "item.started",
  "tool.start",
  "text.delta",
  "reasoning.delta",
]);

/** A frame of a turn changes the reply that hosts it. */
export const applyTurnFrame: Apply = (event, { sessionId, by }) => {
  // Older devices compact without saying for which turn.
  const turnId = event.turn_id ?? (event.type === "context.compaction" ? getTurnIdForConv(sessionId) : undefined);
  if (!turnId && event.type === "attachment") changeShownCard(event, sessionId);
  if (!turnId || isPendingTurn(turnId)) return;
  if (by === "server" && saysAgain(turnId, event)) return;
  const isFresh = isNew(turnId, event);
  // Without the number that the timeline tells repetitions by, they have to stay out.
  if (!isFresh && event.fanout_seq === undefined) return;
  if (isFresh) notifyTurnObserver(event);
  const delta = liveDelta(event);
  if (delta && isFresh && holdFurther(sessionId, turnId, delta)) return;
  // What the page says itself proves nothing.
  if (by === "server") chatFlows.confirmPendingDelivery(turnId, { sessionId });

  const hasEnded = isTurnRecentlyEnded(turnId);
  const isPast = !hasEnded && isOfPastTurn(event.type, sessionId, turnId);
  const known = isPast ? ownReply(sessionId, turnId) : replyOfTurn(sessionId, turnId);
  if (hasEnded && (!known || !LATE.has(event.type))) return;
  if (isPast && (!known || !BESIDE.has(event.type))) return;
  const isEnd = event.type === "turn.end";
  if (!hasEnded && !isPast && !isEnd) {
    enterTurn(sessionId, turnId);
    if (by === "server") tellAccount(event, sessionId, turnId);
  }
  if (ANSWERS.has(event.type)) markUserMessageRead(turnId);
  chatFlows.markTurnActivity(turnId);

  // It stands in the composer again. Whether it was answered after all, only the history knows.
  if (!known && lookupRetractedTurn(turnId) === sessionId) {
    if (isEnd) settleEndedTurn({ sessionId, by }, turnId);
    loadWholePage(sessionId);
    return;
  }
  const host = known ?? newReply(turnId, event.ts);
  if (delta) {
    holdIncrement(sessionId, host, delta, !known);
    return;
  }
  if (isEnd) chatFlows.flushStreamBuffersNow();
  const loose = isEnd ? replyOfTurn(sessionId, turnId)?.streamingContent : undefined;
  applyToReply(event, sessionId, host);
  const isWhole = !isEnd || showsAll(replyOfTurn(sessionId, turnId), loose);
  if (event.type === "approval" || event.type === "clarify") {
    fetchForeignAnswer(sessionId, host);
    // Of several windows that answered at once the device tells only one.
    noteTurn(turnId, { isIncomplete: true });
  }
  if (isEnd && !hasEnded) settleEndedTurn({ sessionId, by }, turnId);
  // Whoever ended the turn before the device did may have missed its last words, and why it failed.
  const isPartial =
    isEnd && (hasEnded || !isWhole || turnRecord(turnId).isIncomplete || event.data["reason"] === "error");
  // What stood there before the turn couldn't be loaded. Beside the new words it would seem to be gone.
  const failure = useChatStore.getState().historyLoadFailureByConv[sessionId];
  const standsAlone = failure !== undefined && !failure.unavailable;
  if (isPartial || (standsAlone && (isEnd || event.type === "turn.start")))
    void chatFlows.loadIncrementalHistory(sessionId);
};

/** The account's socket may be away, and whatever shows running turns outside of their chats asks there. */
function tellAccount({ ts }: ChatEvent, sessionId: string, turnId: string): void {
  if (useTurnStateStore.getState().turnIdToSession.has(turnId)) return;
  noteRunningTurn({ sessionId, turnId, agentId: agentIdForConversation(sessionId) ?? undefined, ts });
}

/** A card can change without a turn, for instance when another page has answered it. */
function changeShownCard(event: ChatEvent, convId: string): void {
  const messages = useChatStore.getState().messagesByConv[convId] ?? [];
  const host = messages.findLast(({ chatAttachments }) => chatAttachments?.some(({ id }) => id === event.data["id"]));
  if (host) applyToReply(event, convId, host);
}

/**
 * A turn that ended long ago, or before the page was opened, stays ended: only its start or the device's answer to an
 * opening begins it again. Where the page doesn't know the turn, its history brings what the frame said.
 */
function isOfPastTurn(type: ChatFrameType, convId: string, turnId: string): boolean {
  if (type === "turn.start" || type === "turn.end" || getTurnIdForConv(convId) === turnId) return false;
  const reply = ownReply(convId, turnId);
  return reply ? isTerminal(reply) : BESIDE.has(type);
}

const ownReply = (convId: string, turnId: string): Message | undefined =>
  findTurnHost(useChatStore.getState().messagesByConv[convId] ?? [], turnId, true);

/**
 * Whether the steps of an ended reply say all that it has come to. They hide its own text: words that some devices
 * stream without naming their step, and what the end of the turn brought in place of words that never came.
 */
function showsAll(reply: Message | undefined, loose: string | undefined): boolean {
  const { activities = [], content = "" } = reply ?? {};
  const texts = activities.filter((row) => row.kind === "text" && isShown(row)) as TextActivity[];
  if (loose) return content === loose && texts.length === 0;
  if (texts.length === 0 || texts.some((row) => row.canonicalOmitted)) return true;
  // The end may tell only the last of them, and put other spaces between them.
  return withoutSpaces(texts.map(({ text }) => text).join("")).endsWith(withoutSpaces(content));
}

const withoutSpaces = (text: string) => text.replaceAll(/\s+/g, "");

/** The question of the turn is answered, but not from here: what was said is in the history. */
function fetchForeignAnswer(convId: string, before: Message): void {
  const { id, turnId, awaitingQuestionItemId: question } = before;
  const messages = useChatStore.getState().messagesByConv[convId] ?? [];
  const now = messages.findLast((message) => message.id === id);
  // It can ask before it has said anything. What an answer then refers to is only in the history, too.
  const waits = now?.awaitingApproval ?? now?.awaitingClarify;
  if (waits && now?.awaitingQuestionItemId === undefined) void chatFlows.loadIncrementalHistory(convId);
  if (question === undefined || now?.awaitingQuestionItemId !== undefined) return;
  const isOurs = messages.some(
    (message) => message.role === "user" && questionOf(message) === question && turnOfReply(message) === turnId,
  );
  if (!isOurs) void chatFlows.loadIncrementalHistory(convId);
}

/** The frame comes after all words that were streamed before it. */
export function applyToReply(event: ChatEvent, convId: string, host: Message): void {
  chatFlows.flushStreamBuffersNow();
  const replayed = (event.fanout_seq ?? Infinity) <= (turnRecord(host.turnId).replayedUpTo ?? -1);
  useChatStore.setState(({ messagesByConv, streamingByMsgId }) => {
    const messages = messagesByConv[convId] ?? [];
    const current = messages.findLast(({ id }) => id === host.id) ?? host;
    const batch = liveBatch(event, current, { now: Date.now(), replayed });
    const changed = batch ? reduce(messages, batch) : messages;
    return {
      ...(changed !== messages && { messagesByConv: { ...messagesByConv, [convId]: changed } }),
      // The screen begins the answer anew.
      ...(event.type === "text.reset" && { streamingByMsgId: { ...streamingByMsgId, [host.id]: "" } }),
    };
  });
}

/** The conversation runs this turn. A message that is on its way there keeps its place until the device decides. */
export function enterTurn(convId: string, turnId: string): void {
  const running = getTurnIdForConv(convId);
  if (running === turnId || (running && isPendingTurn(running))) return;
  useChatStore.setState((state) => turnPatch(state, convId, turnId));
  if (!running) return;
  // The device runs one turn at a time, so the other one has ended while nobody looked. But one whose message nobody has
  // proven may still be to come.
  if (getDeliveryReceipt(running)) void chatFlows.loadIncrementalHistory(convId);
  else endUnheardTurn(convId, running);
}
