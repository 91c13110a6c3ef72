import { clearAllChatSendAckEvidence } from "../delivery/ack-evidence.ts";
import { clearAllConcurrentTurnBlockers, clearConcurrentTurnBlocker } from "../delivery/blockers.ts";
import { clearAllDeliveryReceipts, clearDeliveryReceipt, getDeliveryReceipt } from "../delivery/receipts.ts";
import { chatFlows } from "../flows.ts";
import { forgetRetries } from "../queue/send-later.ts";
import { useChatStore } from "../store.ts";
import { forgetTurns } from "../turn-record.ts";
import { clearAllTurnCancelling, clearTurnCancelling, markTurnCancelling } from "./cancelling.ts";
import { endTurn, endUnheardTurn } from "./end-turn.ts";
import { isTurnRecentlyEnded } from "./ended-turns.ts";
import { clearAllStreamRecovering, clearStreamRecovering, markStreamRecoveringIfHidden } from "./recovering.ts";
import { clearAllRetractedTurns, forgetRetractedTurnsOf } from "./retracted-turns.ts";
import {
  markSessionResumed,
  markTurnActivity,
  reclaimStaleTurnForConv,
  reclaimStaleTurnIfTimedOut,
} from "./silent-turns.ts";

/** A turn of a conversation that isn't shown has ended. One whose message nobody has proven may never have begun; its proof decides. */
function releaseBackgroundTurnTerminal(sessionId: string, turnId: string, primarySocketOwnsSession = false): boolean {
  const { activeConversationId, turnIdBySession } = useChatStore.getState();
  const isOut = activeConversationId !== sessionId && !primarySocketOwnsSession;
  if (!isOut || isTurnRecentlyEnded(turnId) || turnIdBySession.get(sessionId) !== turnId) return false;
  if (getDeliveryReceipt(turnId)) return false;
  endUnheardTurn(sessionId, turnId);
  return true;
}

/** Every timer and proof that belongs to turns on their way. */
function clearAllTimers(): void {
  chatFlows.clearCronFlushState();
  clearAllChatSendAckEvidence();
  clearAllDeliveryReceipts();
  clearAllConcurrentTurnBlockers();
  forgetRetries();
}

/** Forgets what was made of a transcript that the device has replaced. */
function clearHistoryGenerationArtifactsForSession(convId: string, turnIds: readonly string[]): void {
  clearStreamRecovering(convId);
  clearConcurrentTurnBlocker(convId);
  chatFlows.clearCronFlushState(convId);
  forgetRetractedTurnsOf(convId);
  for (const turnId of turnIds) {
    clearTurnCancelling(turnId);
    clearDeliveryReceipt(turnId);
  }
  forgetTurns(turnIds);
}

export const endingFlows = {
  endTurn,
  markTurnCancelling,
  clearTurnCancelling,
  clearAllTurnCancelling,
  markTurnActivity,
  markSessionResumed,
  reclaimStaleTurnIfTimedOut,
  reclaimStaleTurnForConv,
  releaseBackgroundTurnTerminal,
  markStreamRecoveringIfHidden,
  clearStreamRecovering,
  clearAllStreamRecovering,
  clearAllTimers,
  clearHistoryGenerationArtifactsForSession,
  clearAllRetractedTurns,
};
