import { bindDeviceFeedbackCause, resolveDeviceErrorFeedback } from "#src/services/local-server/index.ts";
import { endTurn, endUnsentTurn } from "../endings/end-turn.ts";
import { isTurnRecentlyEnded } from "../endings/ended-turns.ts";
import { chatFlows } from "../flows.ts";
import { beingDeleted } from "../sessions/availability.ts";
import { isChatSessionUnavailable } from "../sessions/unavailable.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isQueueSteerPending } from "#src/utils/chat/turn-intent.ts";
import { noteTurn } from "../turn-record.ts";
import { useTurnStateStore } from "../turn-state.ts";
import {
  agentIdForConversation,
  isUserMessage,
  messagePatch,
  messagesPatch,
  pendingTurnId,
  turnPatch,
} from "../turns.ts";
import { without } from "#src/utils/without.ts";
import { lookWhatArrived, queuesLeftBehind } from "./left-behind.ts";
import { isQueueResting, tryQueueAgain } from "./send-later.ts";
import {
  asNextTurn,
  failedQueuePatch,
  LEAVES_BY_ITSELF_MS,
  waitingMessages,
  withItsFiles,
  withQueue,
} from "./waiting.ts";

/** Sends the next waiting message, if nothing holds the conversation. True when one went on its way. */
export function drainNextQueued(convId: string, resume = false): boolean {
  const isHeld =
    // A device may end the running turn before it says that the conversation is gone.
    beingDeleted.has(convId) ||
    isChatSessionUnavailable(convId) ||
    chatFlows.isConcurrentTurnBlocked(convId) ||
    runsInAccount(convId) ||
    chatFlows.isWaitingForCronFlush(convId) ||
    isQueueResting(convId);
  if (isHeld) return false;
  if (queuesLeftBehind.has(convId) && useChatStore.getState().messageQueue[convId]) {
    lookWhatArrived(convId);
    return false;
  }
  if (!resume) leaveOldToUser(convId);
  const historyEpoch = useChatStore.getState().historyEpochByConv[convId] ?? 0;
  let next: Message | undefined;
  useChatStore.setState((state) => {
    const reserved = reserveNext(state, convId, resume);
    next = reserved.next;
    return reserved.patch;
  });
  if (!next) return false;
  const agentId = agentIdForConversation(convId) ?? "";
  noteTurn(pendingTurnId(next.id), { owner: { convId, agentId, msgId: next.id } });
  chatFlows.dispatchQueuedTurn(convId, next, historyEpoch);
  return true;
}

/** After weeks of sleep, as after a restart, nobody may want it said any more. */
function leaveOldToUser(convId: string): void {
  const state = useChatStore.getState();
  const since = Date.now() - LEAVES_BY_ITSELF_MS;
  const isOld = (message: Message) => Date.parse(message.createdAt) < since && !isQueueSteerPending(message);
  const isHeld = state.pausedQueues[convId] || state.turnIdBySession.has(convId);
  if (isHeld || !waitingMessages(state, convId).some(isOld)) return;
  useChatStore.setState(failedQueuePatch(state, convId, undefined, isOld));
  chatFlows.rejectFailedAgentTurns(convId);
}

/** A turn that is known to have ended doesn't hold its conversation, although the account's socket hasn't said so. */
function runsInAccount(convId: string): boolean {
  const { turnStateBySession, turnTimingBySession, clearSession } = useTurnStateStore.getState();
  if (!turnStateBySession.has(convId)) return false;
  const turnId = turnTimingBySession.get(convId)?.turnId;
  if (turnId === undefined || !isTurnRecentlyEnded(turnId)) return true;
  clearSession(convId, turnId);
  return false;
}

/** Takes the first message out of the queue and keeps the conversation for it, in one step. */
function reserveNext(
  state: ChatState,
  convId: string,
  resume: boolean,
): { patch: Partial<ChatState>; next?: Message | undefined } {
  if ((state.pausedQueues[convId] && !resume) || state.turnIdBySession.has(convId)) return { patch: {} };
  const messages = state.messagesByConv[convId] ?? [];
  const waiting = waitingMessages(state, convId);
  const [first, ...others] = waiting;
  const isUndecided = first && isQueueSteerPending(first);
  const left = withQueue(state, convId, () => (isUndecided ? waiting : others).map(({ id }) => id));
  if (!first || isUndecided) return { patch: left };
  const next: Message = { ...withItsFiles(asNextTurn(first)), userStatus: "queued" };
  return {
    next,
    patch: {
      ...left,
      ...turnPatch(state, convId, pendingTurnId(next.id)),
      messagesByConv: { ...state.messagesByConv, [convId]: withNext(messages, first, next) },
      ...(resume && { pausedQueues: without(state.pausedQueues, convId) }),
    },
  };
}

/** It was written while another turn ran. Now it follows that turn's answer, before what still waits. */
function withNext(messages: readonly Message[], first: Message, next: Message): Message[] {
  const others = messages.filter((message) => message !== first);
  return others.toSpliced(others.findLastIndex(({ userStatus }) => userStatus !== "queued") + 1, 0, next);
}

/** A message that had just left the queue didn't get out: it is the next one again. */
export function releaseQueuedReservationAndRequeue(convId: string, userMsgId: string): void {
  const turnId = pendingTurnId(userMsgId);
  useChatStore.setState((state) => ({
    ...withQueue(state, convId, (ids) => (ids.includes(userMsgId) ? ids : [userMsgId, ...ids])),
    ...messagesPatch(state, convId, (messages) =>
      messages
        .filter((message) => message.role === "user" || message.turnId !== turnId)
        .map((message) => (isUserMessage(userMsgId)(message) ? { ...message, userStatus: "queued" } : message)),
    ),
  }));
  tryQueueAgain(convId);
  endUnsentTurn(convId, turnId, userMsgId);
}

/** The message didn't get to the device. With the turn that was kept for it, the conversation is free again. */
export function markUserMessageFailed(convId: string, userMsgId: string, turnId?: string, cause?: unknown): void {
  chatFlows.resolveAgentTurnByUserMsg(userMsgId, { ok: false, error: "send-failed" });
  const isUpgrade = resolveDeviceErrorFeedback(cause).kind === "upgrade";
  const failed = (message: Message): Message => {
    const next: Message = { ...message, userStatus: "failed" };
    return isUpgrade ? bindDeviceFeedbackCause(next, cause) : next;
  };
  useChatStore.setState((state) => messagePatch(state, convId, isUserMessage(userMsgId), failed));
  if (turnId) endTurn(convId, turnId, "error");
}
