import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { questionOf, turnOfReply } from "#src/utils/chat/timeline/views/rows.ts";
import type { DecisionOutcome } from "../../cards/decision-card.tsx";
import { openQuestionView } from "./open-question.ts";

/**
 * Read from the conversation, which outlives the card. A card that names no question belongs to the first one that
 * is answered after it, so that it never gives a later question the look of its own.
 */
export function cardOutcome(
  host: Message,
  questionItemId: string | undefined,
  messages: readonly Message[],
  answers: Record<"confirm" | "cancel", readonly string[]>,
): DecisionOutcome {
  const belongs = (message: Message) =>
    questionItemId === undefined || (questionOf(message) === questionItemId && turnOfReply(message) === host.turnId);
  const next = messages
    .slice(messages.findIndex(({ id }) => id === host.id) + 1)
    .find((message) => message.userStatus !== "failed" && belongs(message));
  const asked = questionItemId ?? (next ? questionOf(next) : host.awaitingQuestionItemId);
  const question = asked === host.awaitingQuestionItemId ? openQuestionView(host, messages) : undefined;
  if (question?.state === "open") return { state: "open" };

  if (next?.role === "user") {
    const { id: by, content: answer } = next;
    if (answers.confirm.includes(answer)) return { state: "decided", decision: "confirm", by };
    if (answers.cancel.includes(answer)) return { state: "decided", decision: "cancel", by };
    return { state: "answered", by };
  }
  if (next || host.aborted || host.agentStatus === "error") return { state: "lapsed" };
  if (isTerminal(host)) return { state: questionItemId === undefined ? "open" : "lapsed" };
  return { state: host.awaitingClarify ? "open" : "early" };
}
