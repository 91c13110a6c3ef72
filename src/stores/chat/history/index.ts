type LoadOptions = {
  /** The load doesn't make the conversation the one that is shown. */
  preserveActiveConversation?: boolean;
  /** Asks for the newest page even when it is there. */
  forceTail?: boolean;
  /** Whether a failure still concerns the user, and what its notice then offers. */
  feedbackIsCurrent?: () => boolean;
  feedbackRetry?: () => void;
};

/** The newest page of a conversation. True when it is there. */
function loadChatSessionHistory(_agentId: string, _convId: string, _options?: LoadOptions): Promise<boolean> {
  return Promise.resolve(false);
}
/** What changed since the last load. */
function loadIncrementalHistory(_convId: string): Promise<void> {
  return Promise.resolve();
}
/** The steps of one turn that its page had left out. */
function loadTurnActivities(_convId: string, _turnId: string): Promise<void> {
  return Promise.resolve();
}
function loadOlderHistory(_convId: string): Promise<void> {
  return Promise.resolve();
}
function loadNewerHistory(_convId: string): Promise<void> {
  return Promise.resolve();
}
function loadAroundMessage(_convId: string, _messageId: string): Promise<boolean> {
  return Promise.resolve(false);
}

export const historyFlows = {
  loadChatSessionHistory,
  loadIncrementalHistory,
  loadTurnActivities,
  loadOlderHistory,
  loadNewerHistory,
  loadAroundMessage,
};
