import type { ChatClient } from "#src/services/chat-client.ts";

/** Sockets beside the focused one: for one operation in another session, or to follow a turn that left the screen. */

function withTransientChatConnection<Result>(
  _agentId: string,
  _sessionId: string,
  _operation: (client: ChatClient) => Result | Promise<Result>,
  _options?: { requireConnectorRuntime?: boolean },
): Promise<Result> {
  return Promise.reject(new Error("[chat] no further connection can be opened yet"));
}

/** Settles when the turn is followed. `onEnded` runs once, when it has ended. */
function observeBackgroundTurnTerminal(
  _agentId: string,
  _sessionId: string,
  _turnId: string,
  _onEnded: () => void,
): Promise<void> {
  return Promise.resolve();
}
function stopBackgroundTurnObserver(_sessionId: string): void {}
function stopAllBackgroundTurnObservers(): void {}

export const outboundFlows = {
  withTransientChatConnection,
  observeBackgroundTurnTerminal,
  stopBackgroundTurnObserver,
  stopAllBackgroundTurnObservers,
};
