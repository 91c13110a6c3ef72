import { markChatUxLatencyTerminal, recordChatUxAnswerReceived } from "#src/services/chat-latency/index.ts";
import { chatFlows } from "../flows.ts";
import { endTurn } from "../endings/end-turn.ts";
import { inOneStep } from "../going-on.ts";
import { useChatStore } from "../store.ts";
import { endingOf } from "#src/utils/chat/converters/session-attention.ts";
import { isFailed } from "#src/utils/chat/timeline/body.ts";
import { rowsOf } from "#src/utils/chat/timeline/host-rows.ts";
import { turnFeedback } from "../turn-feedback.ts";
import type { TurnCloseReason } from "../turn-record.ts";
import { agentIdForConversation, getTurnIdForConv, isUserMessage, messagePatch, ownerOfTurn } from "../turns.ts";
import { replyOfTurn } from "./hosts.ts";
import type { EventOrigin } from "./origin.ts";

/** The turn is over and its reply settled. */
export function settleEndedTurn({ sessionId, by }: EventOrigin, turnId: string): void {
  const reply = replyOfTurn(sessionId, turnId);
  const finalText = reply?.content ?? "";
  if (reply) chatFlows.clearStreamingFlush(reply.id);
  const owner = ownerOfTurn(turnId);
  if (finalText) markUserMessageRead(turnId);
  if (owner?.goesBack && by === "server") chatFlows.retractTurn(sessionId, turnId);
  const status = reply && isFailed(reply) ? "error" : "done";
  if (markChatUxLatencyTerminal(turnId, sessionId, status))
    turnFeedback.setTerminalPaintProjection(turnId, sessionId, status);
  if (owner) chatFlows.resolveAgentTurnWithReply(owner.msgId, reply);
  // A message that the turn has taken up has no answer but this one.
  for (const row of reply ? rowsOf(reply) : [])
    if (row.kind === "steer" && row.phase === "applied" && row.clientMsgId)
      chatFlows.resolveAgentTurnWithReply(row.clientMsgId, reply);
  const agentId = agentIdForConversation(sessionId);
  chatFlows.markConversationActivity(agentId, sessionId, finalText, {
    ending: (reply && endingOf(reply)) ?? "answered",
  });
  // The account's socket tells of titles, but it can be away.
  if (agentId && !isTitled(agentId, sessionId)) void chatFlows.fetchSessions(agentId);
  // The page may have missed the frame with which those who follow the turn hear of its end.
  const why = status === "error" ? status : reply?.aborted ? "interrupted" : "completed";
  releaseCurrentTurnAndDrain(sessionId, turnId, finalText, why);
}

const isTitled = (agentId: string, sessionId: string): boolean =>
  useChatStore.getState().conversationsByAgent[agentId]?.some(({ id, title }) => id === sessionId && title !== "") ??
  false;

/** A turn of the conversation is over: the conversation is free for what waits, which goes on at once. */
export function releaseCurrentTurnAndDrain(
  convId: string,
  turnId: string,
  finalText?: string,
  why: TurnCloseReason = "completed",
): void {
  inOneStep(() => {
    const wasBlocker = chatFlows.releaseConcurrentTurnBlocker(convId, turnId, finalText);
    const wasRunning = getTurnIdForConv(convId) === turnId;
    endTurn(convId, turnId, why);
    if (wasRunning || !wasBlocker) chatFlows.flushCronAfterWinnerTurn(convId, turnId, finalText);
  });
}

/** The agent has answered, or begun to. */
export function markUserMessageRead(turnId: string): void {
  recordChatUxAnswerReceived(turnId);
  const owner = ownerOfTurn(turnId);
  if (!owner) return;
  useChatStore.setState((state) =>
    messagePatch(state, owner.convId, isUserMessage(owner.msgId), (message) =>
      message.userStatus === "read" || message.userStatus === "failed" ? message : { ...message, userStatus: "read" },
    ),
  );
}
