import { historyCreatedAt } from "#src/utils/chat/converters/history-timing.ts";
import { isTurnRecentlyEnded } from "../endings/ended-turns.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { findTurnHost } from "#src/utils/chat/timeline/turn-host.ts";

/** The reply that hosts a turn, when the conversation has it. */
export const replyOfTurn = (convId: string, turnId: string): Message | undefined =>
  findTurnHost(useChatStore.getState().messagesByConv[convId] ?? [], turnId, isTurnRecentlyEnded(turnId));

/** What the reply of a turn begins as. */
export const newReply = (turnId: string, turnStartedAt?: number): Message => ({
  id: `reply-${turnId}`,
  role: "agent",
  content: "",
  createdAt: historyCreatedAt(Date.now()) ?? "",
  turnId,
  agentStatus: "thinking",
  ...(turnStartedAt !== undefined && { turnStartedAt }),
});
