import { t } from "#src/i18n/index.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { english } from "./english.ts";

/** A failure that nothing is known of stands in the place of the answer. It must not read as if the agent said it. */
export function withFailureCard(message: Message): Message {
  const { agentStatus, aborted, errorRecovery, content } = message;
  if (agentStatus !== "error" || aborted || errorRecovery) return message;
  const texts: string[] = [
    t("chat:chatError.unknownFailure"),
    t("chat:chatError.fallback"),
    english("chatError.unknownFailure"),
    english("chatError.fallback"),
  ];
  if (!texts.includes(content)) return message;
  return { ...message, errorRecovery: { code: "", channel: "", errorType: "retryable", reason: content } };
}
