import type { SocketRole } from "#shared/chat-protocol.ts";
import type { ChatClient } from "#src/services/chat-client.ts";
import { ChatClient as Client } from "#src/services/chat-client.ts";

/** The one socket of the conversation that is shown. */
export type ChatConnectionBinding = { agentId: string | null; sessionId: string | null };
const unbound: ChatConnectionBinding = { agentId: null, sessionId: null };

let client: ChatClient | undefined;
function getChatClient(): ChatClient {
  return (client ??= new Client());
}
function getChatConnectionBinding(): ChatConnectionBinding {
  return unbound;
}

/** Settles when the socket is open and bound to exactly this session; fails otherwise. */
function ensureChatSessionConnection(_agentId: string, _sessionId: string): Promise<void> {
  return Promise.reject(new Error("[chat-connection] connection store is not ready for chat ws"));
}
/** Binds the socket to what is shown. */
function syncChatConnectionToActiveSelection(): void {}
/** A new socket for the same session, if it is still the one that is shown. The running turn goes on. */
function safeReconnectChat(_expected: ChatConnectionBinding): Promise<void> {
  return Promise.resolve();
}
/** A new socket that asks for the session's running turn. `onResumePrepared` gets the number of that question. */
function recoverChatDelivery(
  _agentId: string,
  _sessionId: string,
  _onResumePrepared: (generation: number) => boolean,
): Promise<void> {
  return Promise.reject(new Error("[chat-connection] connection store is not ready for delivery recovery"));
}
/** Follows a turn that the device has started by itself. False when the socket serves another session. */
function requestFocusedResumeFromLifecycle(_agentId: string, _sessionId: string, _turnId: string): boolean {
  return false;
}
/** The account's socket said that the turn is over, and the page still shows it as running. */
function requestFocusedTurnSelfCheck(_agentId: string, _sessionId: string, _turnId: string): void {}
function settleFocusedResumeForEndedTurn(_agentId: string, _sessionId: string, _turnId: string): void {}

/** Where a socket of that role for that session is to be opened. */
function buildChatSessionUrl(_agentId: string, _sessionId: string, _role: SocketRole): Promise<string> {
  return Promise.reject(new Error("[chat-connection] connection store is not ready for chat ws"));
}

export const connectionFlows = {
  getChatClient,
  getChatConnectionBinding,
  ensureChatSessionConnection,
  syncChatConnectionToActiveSelection,
  safeReconnectChat,
  recoverChatDelivery,
  requestFocusedResumeFromLifecycle,
  requestFocusedTurnSelfCheck,
  settleFocusedResumeForEndedTurn,
  buildChatSessionUrl,
};
