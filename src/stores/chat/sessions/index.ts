export type CreateSessionOptions = {
  title?: string;
  /** False leaves the shown conversation. */
  activate?: boolean;
  /** The agent's chat opens next time as it would have without this one. */
  preserveLastConversation?: boolean;
  deferActivation?: boolean;
  consumeProvisionalConnectorOverrides?: boolean;
};

/** Makes a session on the device and answers its id. */
function createSession(_agentId: string, _options?: CreateSessionOptions): Promise<string> {
  return Promise.reject(new Error("[chat] no session can be made yet"));
}
function createNewConversation(_agentId: string): void {}
function removeConversation(_convId: string, _agentId: string): Promise<void> {
  return Promise.resolve();
}
/** These say whether the device did what was asked. */
function deleteChatSession(_agentId: string, _sessionId: string): Promise<boolean> {
  return Promise.resolve(false);
}
function renameChatSession(_agentId: string, _sessionId: string, _title: string): Promise<boolean> {
  return Promise.resolve(false);
}
function setConversationPinned(_agentId: string, _sessionId: string, _pinned: boolean): Promise<boolean> {
  return Promise.resolve(false);
}
function markConversationRead(_agentId: string, _sessionId: string): Promise<void> {
  return Promise.resolve();
}
function fetchSessions(_agentId: string): Promise<void> {
  return Promise.resolve();
}
function fetchSessionsForAgents(_agentIds: readonly string[]): Promise<void> {
  return Promise.resolve();
}
/** Sessions that were made ahead belong to the account and device of then. */
function clearPooledNewSessions(): void {}

export const sessionFlows = {
  createSession,
  createNewConversation,
  removeConversation,
  deleteChatSession,
  renameChatSession,
  setConversationPinned,
  markConversationRead,
  fetchSessions,
  fetchSessionsForAgents,
  clearPooledNewSessions,
};
