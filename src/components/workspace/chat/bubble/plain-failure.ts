import { t } from "#src/i18n/chat.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { hasRenderableNotice } from "../attachments/notice.ts";
import { english } from "./english.ts";
import { hasHostBody } from "./turn-body.ts";

/**
 * A failure that nothing is known of stands in the place of the answer, as does a stored one that broke off. It must not
 * read as if the agent said it, nor repeat what a notice says, nor vanish behind what the steps say.
 */
export function withFailureCard(message: Message): Message {
  const { agentStatus, aborted, errorRecovery, content } = message;
  if (agentStatus !== "error" || aborted || errorRecovery) return message;
  const texts: string[] = [
    t("chat:chatError.unknownFailure"),
    t("chat:chatError.fallback"),
    english("chatError.unknownFailure"),
    english("chatError.fallback"),
  ];
  const code = hasRenderableNotice(message, "stream_read") || !hasHostBody(message) ? "stream_read" : "";
  if (code) texts.push(t(`chat:providerError.${code}`), english(`providerError.${code}`));
  if (!texts.includes(content)) return message;
  return { ...message, errorRecovery: { code, channel: "", errorType: "retryable", reason: content } };
}
