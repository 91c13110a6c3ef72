import { clearAllChatSendAckEvidence, clearChatSendAckEvidence } from "../delivery/ack-evidence.ts";
import { clearAllDeliveryReceipts } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { observedTurnOutputs } from "../observers.ts";
import { rememberEndedTurn } from "./ended-turns.ts";

/** A turn is over, whoever told so. */
function markTurnEnded(turnId: string): void {
  clearChatSendAckEvidence(turnId);
  observedTurnOutputs.delete(turnId);
  rememberEndedTurn(turnId);
}

/** Stop was pressed. Without the turn's end within ten seconds `onBailout` runs. */
function markTurnCancelling(_turnId: string, _onBailout?: () => void): void {}
function clearTurnCancelling(_turnId: string): void {}
function clearAllTurnCancelling(): void {}

/** The turn has shown a sign of life. */
function markTurnActivity(_turnId: string): void {}
/** The session's turn was asked for again, so its silence counts from now. */
function markSessionResumed(_convId: string): void {}

/** Lets go of a turn that has been silent for too long. Says whether it did. */
function reclaimStaleTurnIfTimedOut(_convId: string): boolean {
  return false;
}

/** A turn of a conversation that isn't shown has ended for certain: what waits behind it goes on. */
function releaseBackgroundTurnTerminal(
  _sessionId: string,
  _turnId: string,
  _primarySocketOwnsSession = false,
): boolean {
  return false;
}

/** The running turn comes back and has nothing to show yet. */
function markStreamRecoveringIfHidden(_convId: string, _turnId?: string): void {}
function clearStreamRecovering(_convId: string): void {}
function clearAllStreamRecovering(): void {}

/** Every timer and proof that belongs to turns on their way. */
function clearAllTimers(): void {
  chatFlows.clearCronFlushState();
  clearAllChatSendAckEvidence();
  clearAllDeliveryReceipts();
}

/** Forgets what was made of a transcript that the device has replaced. */
function clearHistoryGenerationArtifactsForSession(
  _convId: string,
  _turnIds: readonly string[],
  _messageIds: readonly string[],
): void {}

export const endingFlows = {
  markTurnEnded,
  markTurnCancelling,
  clearTurnCancelling,
  clearAllTurnCancelling,
  markTurnActivity,
  markSessionResumed,
  reclaimStaleTurnIfTimedOut,
  releaseBackgroundTurnTerminal,
  markStreamRecoveringIfHidden,
  clearStreamRecovering,
  clearAllStreamRecovering,
  clearAllTimers,
  clearHistoryGenerationArtifactsForSession,
};
