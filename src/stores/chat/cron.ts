import type { Message } from "./timeline/records.ts";

/** Messages of scheduled tasks, which never stand in the middle of a running turn. */

/** Shows what was held back, once nothing runs in the conversation. */
function flushPendingCronMessages(_convId: string): void {}

/** The same after a turn that this window didn't start. */
function flushCronAfterWinnerTurn(
  _sessionId: string,
  _turnId?: string,
  _finalText?: string,
  _options?: { waitForBubble?: boolean },
): void {}

/** Whether held-back messages still wait for a turn's end; the queue waits with them. */
function isWaitingForCronFlush(_convId: string): boolean {
  return false;
}

/** The user's answer to the card of a scheduled task. */
function respondCronAction(
  _convId: string,
  _messageId: string,
  _cronTask: NonNullable<Message["cronTask"]>,
  _choice: string,
): Promise<void> {
  return Promise.reject(new Error("scheduled tasks can't be changed yet"));
}

export const cronFlows = {
  flushPendingCronMessages,
  flushCronAfterWinnerTurn,
  isWaitingForCronFlush,
  respondCronAction,
};
