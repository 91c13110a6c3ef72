import { t } from "#src/i18n/index.ts";
import { conversationActivationPatch } from "../activation.ts";
import { useChatStore } from "../store.ts";
import { markConversationRead, renameChatSession, setConversationPinned } from "./changes.ts";
import { createSession } from "./create.ts";
import { deleteChatSession, removeConversation, takeUnsentAlong } from "./deletion.ts";
import { fetchSessions, fetchSessionsForAgents } from "./list.ts";
import { clearPooledNewSessions, prefetchNewSession } from "./new-session-pool.ts";
import { applyConversationTitle, markConversationActivity, setFocusedConversationId } from "./news.ts";

/** A conversation that only this page knows. */
function createNewConversation(agentId: string): void {
  const updatedAt = Date.now();
  const id = `conv-${updatedAt}`;
  const made = { id, agentId, title: t("chat:newConversation"), lastMessage: "", updatedAt };
  useChatStore.setState((state) => ({
    ...conversationActivationPatch(state, id),
    lastConversationIdByAgent: { ...state.lastConversationIdByAgent, [agentId]: id },
    conversationsByAgent: {
      ...state.conversationsByAgent,
      [agentId]: [made, ...(state.conversationsByAgent[agentId] ?? [])],
    },
  }));
}

export const sessionFlows = {
  createSession,
  createNewConversation,
  removeConversation,
  deleteChatSession,
  takeUnsentAlong,
  renameChatSession,
  setConversationPinned,
  markConversationRead,
  markConversationActivity,
  setFocusedConversationId,
  applyConversationTitle,
  fetchSessions,
  fetchSessionsForAgents,
  prefetchNewSession,
  clearPooledNewSessions,
};
