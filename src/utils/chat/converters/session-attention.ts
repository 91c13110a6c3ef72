import type { Message } from "../timeline/records.ts";

/** Why a session in which nothing runs needs attention. */
export type SessionAttention = "replyFailed" | "aborted" | "sendFailed";

export function sessionAttention(messages: readonly Message[] | undefined): SessionAttention | undefined {
  const last = messages?.at(-1);
  if (last?.role === "user") return last.userStatus === "failed" ? "sendFailed" : undefined;
  if (last?.agentStatus === "error" && !last.id.startsWith("local-error-")) return "replyFailed";
  return last?.aborted ? "aborted" : undefined;
}
