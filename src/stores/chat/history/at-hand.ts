import { BoundedMap } from "#shared/bounded-map.ts";
import { sessionAttention } from "#src/utils/chat/converters/session-attention.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { unprovenMessageIds } from "../delivery/receipts.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { isInSight } from "../view-state/in-sight.ts";
import { without } from "../without.ts";
import { isLoading } from "./loads.ts";

const MOST_CHATS = 200;

/** A window can stay open for months. The chats that were loaded last stay in its memory, the others on the device. */
const atHand = new BoundedMap<string, true>(MOST_CHATS, (_, convId) => letGo(convId));
export const keepAtHand = (convId: string): void => void atHand.set(convId, true);

function letGo(convId: string): void {
  if (isNeeded(convId)) return;
  useChatStore.setState(({ messagesByConv, historyDeltaCursorByConv }) => ({
    messagesByConv: without(messagesByConv, convId),
    historyDeltaCursorByConv: without(historyDeltaCursorByConv, convId),
  }));
}

/** Somebody looks at it, something happens there, or only this window knows what its row in the list has to say. */
function isNeeded(convId: string): boolean {
  const state = useChatStore.getState();
  const messages = state.messagesByConv[convId] ?? [];
  return (
    state.activeConversationId === convId ||
    isInSight(convId) ||
    state.turnIdBySession.has(convId) ||
    useTurnStateStore.getState().turnStateBySession.has(convId) ||
    Boolean(state.messageQueue[convId]?.length || state.pendingCronBySession[convId]?.length) ||
    unprovenMessageIds(convId).length > 0 ||
    (["window", "older", "newer", "delta"] as const).some((kind) => isLoading(kind, convId)) ||
    messages.some(isUnsent) ||
    sessionAttention(messages) !== undefined
  );
}
