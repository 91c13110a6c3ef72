import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { questionOf, turnOfReply } from "#src/utils/chat/timeline/views/rows.ts";
import { isLatestUnansweredChoiceSource } from "./script-choices.ts";

/** "closed" was answered in other words, or the conversation has gone on. */
export type ChoiceState = { state: "open" | "closed" } | { state: "chosen"; answer: string; by: string };

/** What became of the answers that a message offers. Read from the conversation, so it survives a reload. */
export function choiceState(
  host: Message,
  messages: readonly Message[],
  labels: readonly string[],
  offer: "answers" | "suggestions",
): ChoiceState {
  const at = messages.findIndex(({ id }) => id === host.id);
  const later = messages.slice(at + 1).filter(({ userStatus }) => userStatus !== "failed");
  const isInTurn = (message: Message) => questionOf(message) !== undefined && turnOfReply(message) === host.turnId;
  const next = later.findIndex((message) => !isInTurn(message));
  // Only the first thing said after a turn can answer it.
  const chosen = later
    .slice(0, next < 0 ? undefined : next + 1)
    .findLast(({ role, content }) => role === "user" && labels.includes(content));
  if (chosen) return { state: "chosen", answer: chosen.content, by: chosen.id };
  const asked = host.awaitingClarify || host.awaitingApproval ? host.awaitingQuestionItemId : undefined;
  const isOpen = isTerminal(host)
    ? next < 0 && (offer === "suggestions" || isLatestUnansweredChoiceSource(messages, host.id))
    : asked !== undefined && !later.some((message) => isInTurn(message) && questionOf(message) === asked);
  return { state: isOpen ? "open" : "closed" };
}
