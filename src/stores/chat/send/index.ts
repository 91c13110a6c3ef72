import { clearUnsent, startKeepingUnsent } from "../kept/unsent.ts";
import { askToStop, cancelCurrentTurn } from "./cancel.ts";
import { dispatchQueuedTurn } from "./dispatch.ts";
import { sendMessage } from "./send-message.ts";
import {
  isAgentTurnAwaited,
  rejectAgentTurnWaiters,
  rejectFailedAgentTurns,
  resolveAgentTurnByUserMsg,
  resolveAgentTurnFromHistory,
  resolveAgentTurnWithReply,
  sendToAgent,
  sendToAgentAndWait,
} from "./to-agent.ts";
import { dispatchTurnIntent, repeatUnprovenAnswers } from "./turn-intents.ts";

export const sendFlows = {
  sendMessage,
  dispatchQueuedTurn,
  dispatchTurnIntent,
  repeatUnprovenAnswers,
  sendToAgent,
  sendToAgentAndWait,
  isAgentTurnAwaited,
  resolveAgentTurnByUserMsg,
  resolveAgentTurnWithReply,
  resolveAgentTurnFromHistory,
  rejectAgentTurnWaiters,
  rejectFailedAgentTurns,
  cancelCurrentTurn,
  askToStop,
  startKeepingUnsent,
  clearUnsent,
};
