import { useConnectionStore } from "../../connection/index.ts";
import { currentChatResourceKey } from "../principal.ts";
import { isChatSessionUnavailable } from "../sessions/unavailable.ts";
import { useChatStore } from "../store.ts";

/**
 * Whether what an action began under is still the same: account, device, connection, and its conversation's settings.
 * The device may only be found meanwhile, or another way to it.
 */
export function captureChatSendSource(sessionId: string | null): () => boolean {
  const standing = () => {
    const { activeAttemptId } = useConnectionStore.getState();
    const { connectorAuthorityEpoch, connectorOverrideRevisionByConv } = useChatStore.getState();
    const revision = sessionId === null ? 0 : (connectorOverrideRevisionByConv[sessionId] ?? 0);
    return [currentChatResourceKey(), activeAttemptId, connectorAuthorityEpoch, revision] as const;
  };
  const then = standing();
  return () =>
    standing().every((value, place) => value === then[place]) &&
    (sessionId === null || !isChatSessionUnavailable(sessionId));
}
