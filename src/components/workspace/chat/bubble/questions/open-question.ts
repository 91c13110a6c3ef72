import type { Message } from "#src/utils/chat/timeline/records.ts";
import { questionOf, turnOfReply } from "#src/utils/chat/timeline/views/rows.ts";

export type OpenQuestion = { state: "open" } | { state: "answering"; answer: string };

/**
 * What a waiting message still wants of the user. That an answer is under way is read from the conversation, so
 * neither a second click nor a reload can answer twice.
 */
export function openQuestionView(host: Message, messages: readonly Message[]): OpenQuestion | undefined {
  const { agentStatus, aborted, awaitingApproval, awaitingQuestionItemId: question } = host;
  if (!awaitingApproval || !question || aborted || agentStatus === "done" || agentStatus === "error") return undefined;
  const answer = messages.findLast(
    (message) => message.role === "user" && questionOf(message) === question && turnOfReply(message) === host.turnId,
  );
  const wasMisread = awaitingApproval.lastReplyOutcome === "unmatched_approval" && !awaitingApproval.pendingReplyIds;
  if (!answer || answer.userStatus === "failed" || wasMisread) return { state: "open" };
  return { state: "answering", answer: answer.content };
}
