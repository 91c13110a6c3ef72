import { clearChatSendAckEvidence } from "../delivery/ack-evidence.ts";
import { chatFlows } from "../flows.ts";
import { detachTurnObserver, registerPendingTurnObserver, takeTurnObserver } from "../observers.ts";
import { useChatStore } from "../store.ts";
import { turnFeedback } from "../turn-feedback.ts";
import { noteTurn, type TurnCloseReason, turnRecord } from "../turn-record.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { getTurnIdForConv, releaseTurnFromSession } from "../turns.ts";
import { clearTurnCancelling } from "./cancelling.ts";
import { rememberEndedTurn } from "./ended-turns.ts";

/**
 * The one way out of a turn, whoever says that it is over: nothing of it holds its conversation any more, and late
 * frames don't bring it back. What it has streamed goes, for from now on its message has the words. Whoever still waits
 * for its answer gets that from the device's history.
 */
export function endTurn(convId: string, turnId: string, why: TurnCloseReason): void {
  const { owner } = turnRecord(turnId);
  close(convId, turnId);
  rememberEndedTurn(turnId);
  detachTurnObserver(turnId, why);
  chatFlows.rejectFailedAgentTurns(convId);
  if (owner) void chatFlows.resolveAgentTurnFromHistory(convId, turnId, owner.msgId);
}

/** The device doesn't have the message of the turn, which begins another one later. Whoever follows it goes along. */
export function endUnsentTurn(convId: string, turnId: string, userMsgId: string): void {
  const observer = takeTurnObserver(turnId);
  close(convId, turnId);
  registerPendingTurnObserver(userMsgId, observer);
}

function close(convId: string, turnId: string): void {
  chatFlows.flushStreamBuffersNow();
  for (const { id, role, turnId: own } of useChatStore.getState().messagesByConv[convId] ?? [])
    if (role === "agent" && own === turnId) chatFlows.clearStreamingFlush(id);
  const wasRunning = getTurnIdForConv(convId) === turnId;
  useChatStore.setState((state) => releaseTurnFromSession(state, convId, turnId));
  // The queue asks there, too, and the account's own news of the end may come late or never.
  useTurnStateStore.getState().clearSession(convId, turnId);
  if (wasRunning) chatFlows.clearStreamRecovering(convId);
  clearChatSendAckEvidence(turnId);
  clearTurnCancelling(turnId);
  // Else the next turn's first sign would show below this one's question.
  turnFeedback.clearTurnFeedback(turnId);
  clearTimeout(turnRecord(turnId).check);
  noteTurn(turnId, {
    owner: undefined,
    heardAt: undefined,
    begunAt: undefined,
    doubtedAt: undefined,
    check: undefined,
  });
}

/**
 * Nobody here has heard how the turn ended. Its conversation is free at once; what the turn came to is in the device's
 * history.
 */
export function endUnheardTurn(convId: string, turnId: string): void {
  endTurn(convId, turnId, "completed");
  void chatFlows.learnEndOfTurn(convId, turnId);
}
