import { drainNextQueued, markUserMessageFailed, releaseQueuedReservationAndRequeue } from "./drain.ts";
import {
  failRejectedReply,
  noteApprovalReply,
  noteReplyAnsweredWithinTurn,
  requeueRejectedReply,
  restoreTurnIntentDraft,
} from "./replies.ts";
import { retractTurn } from "./retract.ts";
import { inputOfReply, retryAgentReply, retryMessage } from "./retry.ts";
import { sendQueuesOnConnection } from "./send-later.ts";
import { cancelQueuedMessage, moveQueuedMessage, restoreQueuedMessage, steerQueuedMessage } from "./user-changes.ts";

export const queueFlows = {
  drainNextQueued,
  releaseQueuedReservationAndRequeue,
  sendQueuesOnConnection,
  markUserMessageFailed,
  requeueRejectedReply,
  failRejectedReply,
  noteReplyAnsweredWithinTurn,
  noteApprovalReply,
  restoreTurnIntentDraft,
  restoreQueuedMessage,
  cancelQueuedMessage,
  steerQueuedMessage,
  retractTurn,
  retryMessage,
  retryAgentReply,
  inputOfReply,
  moveQueuedMessage,
};
