import { chatFlows } from "../flows.ts";
import { detachActiveTurnObserver, type TurnCloseReason } from "../observers.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { turnToUserMsg } from "../turns.ts";

/** What every way out of a turn has in common, once its conversation has let go of it. */
export function forgetTurn(convId: string, turnId: string, reason: TurnCloseReason = "completed"): void {
  const owner = turnToUserMsg.get(turnId);
  if (owner && reason === "completed") void chatFlows.resolveAgentTurnFromHistory(convId, turnId, owner.msgId);
  turnToUserMsg.delete(turnId);
  useTurnStateStore.getState().clearSession(convId, turnId);
  detachActiveTurnObserver(turnId, reason);
  chatFlows.clearStreamRecovering(convId);
  chatFlows.flushPendingCronMessages(convId);
}
