import { agentIdFromSessionId } from "#shared/chat-protocol.ts";
import { conversationActivationPatch } from "../activation.ts";
import { chatFlows } from "../flows.ts";
import { leadAwayFrom } from "../sessions/availability.ts";
import { isChatSessionUnavailable } from "../sessions/unavailable.ts";
import { useChatStore } from "../store.ts";
import { windowGaps } from "#src/utils/chat/timeline/window.ts";
import { agentIdForConversation } from "../turns.ts";
import { catchUp } from "./delta.ts";
import type { LoadOptions } from "./loads.ts";
import { loadTail } from "./tail.ts";

/** Shows the newest messages of a conversation, or what changed in it since it was shown. True when it is right. */
export async function loadChatSessionHistory(
  agentId: string,
  convId: string,
  options: LoadOptions = {},
): Promise<boolean> {
  // The device would say of another agent's conversation that it doesn't exist, and that would be remembered.
  if ((agentIdFromSessionId(convId) ?? agentId) !== agentId) return false;
  if (isChatSessionUnavailable(convId)) {
    leadAwayFrom(convId);
    return false;
  }
  const { messagesByConv, historyDeltaCursorByConv } = useChatStore.getState();
  const messages = messagesByConv[convId];
  // Who reads in the past stays there.
  const isInPast = messages !== undefined && windowGaps(messages).newerAfter !== undefined;
  const isThere = isInPast || (messages !== undefined && historyDeltaCursorByConv[convId] !== undefined);
  const preserveActiveConversation = options.preserveActiveConversation ?? options.isStillShown?.() === false;
  if (!preserveActiveConversation)
    useChatStore.setState((state) => ({
      ...(state.activeConversationId !== convId && conversationActivationPatch(state, convId)),
      loadingHistory: !isThere,
    }));
  const overflow = chatFlows.pendingCronOverflow(convId);
  const wantsTail = options.forceTail && !(isInPast && preserveActiveConversation);
  const isRight = await (isThere && !wantsTail ? catchUp : loadTail)(agentId, convId, options);
  if (isRight) chatFlows.maybeFlushCronAfterHistory(convId, overflow);
  return isRight;
}

export async function loadIncrementalHistory(convId: string): Promise<void> {
  const agentId = agentIdForConversation(convId);
  if (agentId) await loadChatSessionHistory(agentId, convId, { preserveActiveConversation: true });
}
