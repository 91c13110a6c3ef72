import { markConversationRead, renameChatSession, setConversationPinned } from "./changes.ts";
import { createSession } from "./create.ts";
import { deleteChatSession, removeConversation, takeUnsentAlong } from "./deletion.ts";
import { fetchSessions, fetchSessionsForAgents } from "./list.ts";
import { clearPooledNewSessions, prefetchNewSession } from "./new-session-pool.ts";
import { applyConversationTitle, markConversationActivity, setConversationsInView } from "./news.ts";

export const sessionFlows = {
  createSession,
  removeConversation,
  deleteChatSession,
  takeUnsentAlong,
  renameChatSession,
  setConversationPinned,
  markConversationRead,
  markConversationActivity,
  setConversationsInView,
  applyConversationTitle,
  fetchSessions,
  fetchSessionsForAgents,
  prefetchNewSession,
  clearPooledNewSessions,
};
