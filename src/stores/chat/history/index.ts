import { loadNewerHistory, loadOlderHistory, loadTurnActivities } from "./pages.ts";
import { loadAroundMessage, loadChatSessionHistory, loadIncrementalHistory } from "./window.ts";

export const historyFlows = {
  loadChatSessionHistory,
  loadIncrementalHistory,
  loadTurnActivities,
  loadOlderHistory,
  loadNewerHistory,
  loadAroundMessage,
};
