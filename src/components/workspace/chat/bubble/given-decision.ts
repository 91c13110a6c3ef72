import type { Message } from "#src/stores/chat/timeline/records.ts";

export type Decision = "confirm" | "cancel";

/** What the user has answered to a card, read from the conversation, which outlives the card. */
export function givenDecision(
  messages: readonly Message[],
  cardId: string,
  answers: Record<Decision, string>,
): Decision | undefined {
  const at = messages.findIndex(({ id }) => id === cardId);
  if (at < 0) return undefined;
  for (const { role, content, userStatus } of messages.slice(at + 1)) {
    if (role !== "user" || userStatus === "failed") continue;
    if (content === answers.confirm) return "confirm";
    if (content === answers.cancel) return "cancel";
  }
  return undefined;
}
