import { respondCronAction } from "./card.ts";
import { clearCronOverflow, markPendingCronOverflow, pendingCronOverflow } from "./overflow.ts";
import {
  clearFlushedOrders,
  flushedCronOrder,
  flushPendingCronMessages,
  parkCronMessage,
  rebindFlushedCronAnchor,
  sessionHoldsCronQueue,
} from "./parked.ts";
import {
  clearCronFlushWait,
  clearCronFlushWaits,
  flushCronAfterWinnerTurn,
  isWaitingForCronFlush,
  maybeFlushCronAfterHistory,
} from "./waits.ts";

/** Forgets how reports of scheduled tasks wait and stand, in one conversation or in all. */
function clearCronFlushState(convId?: string): void {
  if (convId === undefined) clearCronFlushWaits();
  else clearCronFlushWait(convId);
  clearFlushedOrders(convId);
  clearCronOverflow(convId);
}

export const cronFlows = {
  respondCronAction,
  parkCronMessage,
  sessionHoldsCronQueue,
  flushPendingCronMessages,
  flushCronAfterWinnerTurn,
  isWaitingForCronFlush,
  maybeFlushCronAfterHistory,
  markPendingCronOverflow,
  pendingCronOverflow,
  flushedCronOrder,
  rebindFlushedCronAnchor,
  clearCronFlushState,
};
