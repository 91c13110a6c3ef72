import type { Message, MessageAttachment } from "../timeline/records.ts";
import type {
  AgentMessage,
  AgentSendResult,
  AgentTurnOutcome,
  AgentWaitOptions,
  SendOptions,
  SendResult,
} from "./options.ts";

/** Takes what the user wrote. Undefined when no message was made of it; the text is then still the caller's. */
function sendMessage(
  _text: string,
  _agentId: string,
  _attachments?: readonly MessageAttachment[],
  _options?: SendOptions,
): Promise<SendResult | undefined> {
  return Promise.resolve(undefined);
}

/** Sends a message that has just left the queue. Its conversation is kept for it. */
function dispatchQueuedTurn(_convId: string, _message: Message, _historyEpoch: number): void {}
/** Sends an answer or a steer into the running turn. */
function dispatchTurnIntent(_convId: string, _message: Message): void {}

/** Never fails; what went wrong is the result's error word. */
function sendToAgent(_agentId: string, _payload: AgentMessage): Promise<AgentSendResult> {
  return Promise.resolve({ ok: false, error: "not-connected" });
}
function sendToAgentAndWait(
  _agentId: string,
  _text: string,
  _attachment?: MessageAttachment | readonly MessageAttachment[],
  _prepare?: () => Promise<void>,
  _options?: AgentWaitOptions,
): Promise<AgentTurnOutcome> {
  return Promise.resolve({ ok: false, error: "not-connected" });
}
/** Answers who waits for the turn of that message. */
function resolveAgentTurnByUserMsg(_userMsgId: string, _outcome: AgentTurnOutcome): void {}

/** Stops the running turn of a conversation. */
function cancelCurrentTurn(_convId: string, _options?: { restoreComposerState?: boolean }): Promise<void> {
  return Promise.resolve();
}

export const sendFlows = {
  sendMessage,
  dispatchQueuedTurn,
  dispatchTurnIntent,
  sendToAgent,
  sendToAgentAndWait,
  resolveAgentTurnByUserMsg,
  cancelCurrentTurn,
};
