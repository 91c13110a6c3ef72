import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type HistoryLoadFailure, useChatStore } from "../store.ts";

/** Whether the conversation is known to be gone from the device. */
export const isChatSessionUnavailable = (sessionId: string): boolean =>
  useChatStore.getState().historyLoadFailureByConv[sessionId]?.unavailable === true;

/** The conversation exists after all. A mark that was made since is newer, and stays. */
export function confirmConversationAvailable(sessionId: string, seen: HistoryLoadFailure): void {
  useChatStore.setState(({ historyLoadFailureByConv }) => {
    if (historyLoadFailureByConv[sessionId] !== seen) return {};
    const { [sessionId]: _mended, ...others } = historyLoadFailureByConv;
    return { historyLoadFailureByConv: others };
  });
}

/** Asks the device whether it has the conversation. It can't be asked yet. */
export const confirmChatSession = (
  _client: LocalServerClient,
  _agentId: string,
  _sessionId: string,
  _isCurrent: () => boolean,
): Promise<void> => Promise.reject(new Error("conversation_metadata_unavailable"));
