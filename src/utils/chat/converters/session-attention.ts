import type { Message } from "../timeline/records.ts";

/** How a turn ended that didn't end with an answer. */
export type TurnEnding = "replyFailed" | "aborted";
/** Why a session in which nothing runs needs attention. */
export type SessionAttention = TurnEnding | "sendFailed";

export function sessionAttention(messages: readonly Message[] | undefined): SessionAttention | undefined {
  const last = messages?.at(-1);
  if (last?.role === "user") return last.userStatus === "failed" ? "sendFailed" : undefined;
  return last && endingOf(last);
}

/** How the turn of a reply ended, if not with an answer. */
export function endingOf({ id, agentStatus, aborted }: Message): TurnEnding | undefined {
  if (agentStatus === "error" && !id.startsWith("local-error-")) return "replyFailed";
  return aborted ? "aborted" : undefined;
}
