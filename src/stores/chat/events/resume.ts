import type { ChatEvent } from "#shared/chat-protocol.ts";
import { recordChatUxLatencyEvent } from "#src/services/chat-latency/index.ts";
import { noteRunningTurn } from "../account-events/running.ts";
import { isTurnRecentlyEndedByAnyClient } from "../account-events/scope.ts";
import { normalizeChatContext, normalizeHistoryAttachments } from "#src/utils/chat/converters/stored-parts.ts";
import { resumeAckTurnMeta } from "#src/utils/chat/converters/history-active-turn.ts";
import { clearConcurrentTurnBlocker } from "../delivery/blockers.ts";
import { deliveryReceiptsOf } from "../delivery/receipts.ts";
import { takeUnheardStop } from "../endings/cancelling.ts";
import { isTurnRecentlyEnded } from "../endings/ended-turns.ts";
import { lastTurnActivity } from "../endings/silent-turns.ts";
import { chatFlows } from "../flows.ts";
import type { LoadOptions } from "../history/loads.ts";
import { tryQueueNow } from "../queue/send-later.ts";
import { isTurnTriggerMessage } from "../reply-retry.ts";
import { useChatStore } from "../store.ts";
import type { ActiveTurnMeta } from "#src/utils/chat/timeline/batches.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { isRunning } from "#src/utils/chat/timeline/status-rank.ts";
import { noteTurn, turnRecord } from "../turn-record.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { agentIdForConversation, getTurnIdForConv, isPendingTurn, ownerOfTurn } from "../turns.ts";
import { newReply, replyOfTurn } from "./hosts.ts";
import type { Apply } from "./origin.ts";
import { settleEndedTurn } from "./turn-end.ts";
import { applyToReply, enterTurn, expectReplay } from "./turn-frames.ts";

const TAIL = { preserveActiveConversation: true, forceTail: true };

/** After an opening the device says whether the session runs a turn. If it does, all its frames come again. */
export const applyResumeAnswer: Apply = ({ data, ts }, { sessionId }) => {
  const active = resumeAckTurnMeta(data);
  if (active) {
    follow(sessionId, active, data, ts);
    return;
  }
  const generation = data["client_resume_generation"];
  chatFlows.handlePendingDeliveryIdleResumeAck(sessionId, typeof generation === "number" ? generation : undefined);
  // The question was asked before the first message went out on the same socket. Answers and steers don't begin a turn:
  // theirs ran already, and has ended.
  if (deliveryReceiptsOf(sessionId).some(({ command }) => !command)) return;
  const turnId = getTurnIdForConv(sessionId);
  // The account's socket may have told of the turn before this answer came, which is older.
  const { turnTimingBySession, clearSession } = useTurnStateStore.getState();
  const told = turnTimingBySession.get(sessionId);
  const isYounger = told !== undefined && told.startedAt >= (ts ?? Infinity);
  if (isYounger && told.turnId === turnId) return;
  if (turnId && !isPendingTurn(turnId)) return void settleMissedEnd(sessionId, turnId);
  // That socket can die between the beginning and the end of somebody else's turn.
  if (told && !isYounger) clearSession(sessionId, told.turnId);
  tryQueueNow(sessionId);
};

function follow(sessionId: string, active: ActiveTurnMeta, data: Record<string, unknown>, ts?: number): void {
  const { turnId, startedAt, liveSeq } = active;
  const started = startedAt === "unknown" ? undefined : startedAt;
  // There was no way to the device when the user pressed Stop.
  if (takeUnheardStop(turnId)) chatFlows.askToStop(sessionId, turnId);
  if (isTurnRecentlyEnded(turnId)) return;
  // The account's socket can be quicker than this answer. A turn that the page follows still brings its last words.
  if (isTurnRecentlyEndedByAnyClient(turnId) && getTurnIdForConv(sessionId) !== turnId) return;
  expectReplay(turnId, liveSeq);
  chatFlows.confirmPendingDelivery(turnId, { sessionId });
  // Whatever held the queue before is over: the device runs one turn at a time.
  clearConcurrentTurnBlocker(sessionId);
  enterTurn(sessionId, turnId);
  const agentId = agentIdForConversation(sessionId) ?? undefined;
  noteRunningTurn({ sessionId, turnId, agentId, ts, startedAt: started });
  recordChatUxLatencyEvent({ name: "replayed_active", turnId, sessionId, phase: data["phase"] });
  // Its silence counts from here, also when it never says anything.
  chatFlows.markTurnActivity(turnId, Date.now(), Math.max(0, (ts ?? 0) - (started ?? Infinity)));
  chatFlows.markStreamRecoveringIfHidden(sessionId, turnId);
  const host = replyOfTurn(sessionId, turnId) ?? newReply(turnId, started);
  chatFlows.flushStreamBuffersNow();
  useChatStore.setState(({ messagesByConv }) => {
    const hosted = reduce(messagesByConv[sessionId] ?? [], {
      source: "resume",
      host: { id: host.id, create: host },
      turn: { turnStartedAt: started },
    });
    return {
      messagesByConv: { ...messagesByConv, [sessionId]: reduce(hosted, { source: "delta", activeTurn: active }) },
    };
  });
  chatFlows.repeatUnprovenAnswers(sessionId);
  void restoreTriggerUser(sessionId, turnId, data);
}

/** The turn ended while no socket followed it. */
async function settleMissedEnd(sessionId: string, turnId: string): Promise<void> {
  const lastActivity = lastTurnActivity(turnId);
  // What goes on after the answer began after it. Not every device says when it answered.
  const isOver = () => getTurnIdForConv(sessionId) === turnId && lastTurnActivity(turnId) === lastActivity;
  if (await learnEnd(sessionId, turnId, TAIL, isOver)) settleEndedTurn({ sessionId, by: "local" }, turnId);
}

/** What a turn came to that ended unheard is in the device's history. False when it isn't over after all. */
async function learnEnd(convId: string, turnId: string, options: LoadOptions, isOver: () => boolean): Promise<boolean> {
  const agentId = agentIdForConversation(convId);
  const isLoaded = agentId !== null && (await chatFlows.loadChatSessionHistory(agentId, convId, options));
  if (!isOver()) return false;
  // Had it come to its end, the history would say so.
  const reason = turnRecord(turnId).endedIn?.reason ?? (isLoaded ? "interrupt" : "stop");
  const end: ChatEvent = { type: "turn.end", turn_id: turnId, data: { reason } };
  const reply = replyOfTurn(convId, turnId);
  if (reply && isRunning(reply)) applyToReply(end, convId, reply);
  return true;
}

/** The same for a turn that the page has let go of. Whoever hasn't opened the conversation yet gets all of it then. */
async function learnEndOfTurn(convId: string, turnId: string): Promise<void> {
  if (!useChatStore.getState().messagesByConv[convId]) return;
  await learnEnd(convId, turnId, { preserveActiveConversation: true }, () => getTurnIdForConv(convId) !== turnId);
}

export const resumeFlows = { learnEndOfTurn };

/** Notes whose message started a turn that this page didn't start itself, when that is certain. */
function bindTriggerUser(convId: string, turnId: string, agentId: string): boolean {
  const owner = ownerOfTurn(turnId);
  if (owner) return owner.convId === convId && owner.agentId === agentId;
  const [trigger, ...others] = triggersOf(convId, turnId);
  if (!trigger || others.length > 0) return false;
  noteTurn(turnId, { owner: { convId, agentId, msgId: trigger.id } });
  return true;
}

const triggersOf = (convId: string, turnId: string): Message[] =>
  (useChatStore.getState().messagesByConv[convId] ?? []).filter((message) => isTurnTriggerMessage(message, turnId));

/** A page that has just been opened may not have the question yet. */
async function restoreTriggerUser(convId: string, turnId: string, data: Record<string, unknown>): Promise<void> {
  const agentId = agentIdForConversation(convId);
  if (!agentId || bindTriggerUser(convId, turnId, agentId) || triggersOf(convId, turnId).length > 0) return;
  const { user_content: text, attachments, context } = data;
  if (!text && !normalizeHistoryAttachments(attachments) && !normalizeChatContext(context)) return;
  const isLoaded = await chatFlows.loadChatSessionHistory(agentId, convId, TAIL);
  if (isLoaded && getTurnIdForConv(convId) === turnId) bindTriggerUser(convId, turnId, agentId);
}
