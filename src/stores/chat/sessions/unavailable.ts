import { useChatStore } from "../store.ts";

/** Whether the conversation is known to be gone from the device. */
export function isChatSessionUnavailable(sessionId: string): boolean {
  const { historyLoadFailureByConv, locallyDeletedSessionIds } = useChatStore.getState();
  return historyLoadFailureByConv[sessionId]?.unavailable === true || locallyDeletedSessionIds.includes(sessionId);
}
