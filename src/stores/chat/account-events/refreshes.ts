import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { agentIdForConversation } from "../turns.ts";

/** An agent that works elsewhere may be heard of with each of its steps. */
export const NEWS_PAUSE_MS = 250;
const AGENTS_PAUSE_MS = 500;

export const refreshSessionsForAgent = oneAtATime((agentId) => chatFlows.fetchSessions(agentId), NEWS_PAUSE_MS);

/** Every list that was read, or asked for, before now. */
export function refreshLists(): void {
  const { sessionsFetchedAtByAgent, sessionsLoadingByAgent } = useChatStore.getState();
  const loaded = Object.keys(sessionsFetchedAtByAgent).filter((agentId) => !sessionsLoadingByAgent[agentId]);
  void chatFlows.fetchSessionsForAgents(loaded);
  // Whoever waits for a list gets it first.
  for (const agentId of Object.keys(sessionsLoadingByAgent)) {
    const end = useChatStore.subscribe((now) => {
      if (now.sessionsLoadingByAgent[agentId]) return;
      end();
      refreshSessionsForAgent(agentId);
    });
  }
}

export const isListed = (agentId: string, sessionId: string): boolean =>
  useChatStore.getState().conversationsByAgent[agentId]?.some(({ id }) => id === sessionId) ?? false;

/** A session that the list lacks was made elsewhere. */
export function refreshUnlisted(agentId: string, sessionId: string): void {
  if (!isListed(agentId, sessionId)) refreshSessionsForAgent(agentId);
}

/** Other conversations find out what they have missed when they are opened. */
export const refreshOpenHistory = oneAtATime(async (sessionId) => {
  const agentId = agentIdForConversation(sessionId);
  if (agentId && useChatStore.getState().activeConversationId === sessionId)
    await chatFlows.loadChatSessionHistory(agentId, sessionId, {
      preserveActiveConversation: true,
      feedbackIsCurrent: () => true,
      feedbackRetry: () => refreshOpenHistory(sessionId),
    });
});

/**
 * What a turn has left behind in a chat out of sight shows in its row: that it has failed, for instance. Whoever opens
 * the chat later gets the rest then.
 */
export function refreshEndedChat(sessionId: string, hasFailed: boolean): void {
  const { activeConversationId, messagesByConv } = useChatStore.getState();
  if (activeConversationId === sessionId) refreshOpenHistory(sessionId);
  else if (hasFailed || messagesByConv[sessionId]) refreshHistoryOutOfSight(sessionId);
}
const refreshHistoryOutOfSight = oneAtATime((sessionId) => chatFlows.loadIncrementalHistory(sessionId));

let agentsTimer: ReturnType<typeof setTimeout> | undefined;
/** An agent that is being installed is told of several times. */
export function scheduleAgentsRefresh(): void {
  clearTimeout(agentsTimer);
  agentsTimer = setTimeout(() => void useWorkspaceStore.getState().fetchAgents(), AGENTS_PAUSE_MS);
}
export const cancelAgentsRefresh = (): void => clearTimeout(agentsTimer);
