import type { ChatAttachment, Message } from "../records.ts";

/** A notice says that an attempt broke off and another one follows. On a failed message it offers that other one. */
export function isRetryNotice({ kind, v, payload }: ChatAttachment, failed: boolean): boolean {
  const { cta, code, will_retry } = payload;
  if (kind !== "interactive.notice" || v !== 1 || (cta !== "dismiss" && cta !== "retry")) return false;
  return will_retry === true || (code === "stream_read" && !(failed && cta === "retry"));
}

/** A saved notice is about one attempt; only the turn that runs now can still be trying again. */
export function retryStatusView(message: Message, ownsActiveTurn: boolean): Message {
  const { agentStatus, aborted, willRetry, awaitingApproval, awaitingClarify, chatAttachments = [] } = message;
  const runs = agentStatus === "thinking" || agentStatus === "streaming";
  if (ownsActiveTurn && willRetry && runs && !aborted && !awaitingApproval && !awaitingClarify) return message;
  const failed = agentStatus === "error" && !aborted;
  const kept = chatAttachments.filter((attachment) => !isRetryNotice(attachment, failed));
  if (!willRetry && kept.length === chatAttachments.length) return message;
  const { willRetry: _, ...settled } = message;
  return kept.length === chatAttachments.length ? settled : { ...settled, chatAttachments: kept };
}
