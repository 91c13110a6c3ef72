import { loadAroundMessage } from "./around.ts";
import { loadChatSessionHistory, loadIncrementalHistory } from "./open.ts";
import { loadNewerHistory, loadOlderHistory, loadTurnActivities } from "./pages.ts";

export const historyFlows = {
  loadChatSessionHistory,
  loadIncrementalHistory,
  loadTurnActivities,
  loadOlderHistory,
  loadNewerHistory,
  loadAroundMessage,
};
