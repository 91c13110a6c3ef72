import { t } from "#src/i18n/chat.ts";
import { finite, flag, optional, record, text } from "#shared/readers.ts";
import { normalizeErrorCode, USER_CREDITS_INSUFFICIENT_CODE } from "./catalogue.ts";
import { userCreditsErrorPresentation } from "./credits.ts";
import { chatErrorPresentation, type ChatErrorPresentation } from "./presentation.ts";
import { MAX_ERROR_SCAN } from "./provider-codes.ts";

const storedError = record({
  code: optional(text()),
  message: optional(text(Infinity)),
  recoverable: optional(flag),
  reason: optional(text()),
  status_code: optional(finite),
  provider_message: optional(text(Infinity)),
  will_retry: optional(flag),
});

const storedReply = record({
  role: text(),
  content: optional(text(Infinity)),
  status: optional(text()),
  error: optional(storedError),
});

const LEADING_ERROR = /^\s*error:\s*/i;

/** What a stored row of the agent says of its failure; none for rows that didn't fail. */
export function chatErrorPresentationFromHistory(row: unknown): ChatErrorPresentation | undefined {
  const reply = storedReply(row);
  if (reply?.role !== "assistant") return undefined;
  const { error, content = "" } = reply;
  const withCredits = (input: Parameters<typeof userCreditsErrorPresentation>[0]) => {
    const credits = userCreditsErrorPresentation(input);
    return credits && { code: USER_CREDITS_INSUFFICIENT_CODE, ...credits };
  };

  if (!error) return withCredits({ message: content.slice(0, MAX_ERROR_SCAN).replace(LEADING_ERROR, "") });
  // The device still tries by itself; the row's end decides.
  if (error.will_retry || reply.status === "streaming") return undefined;

  const credits =
    withCredits({
      code: error.code,
      statusCode: error.status_code,
      message: error.message,
      providerMessage: error.provider_message,
    }) ?? withCredits({ statusCode: error.status_code, message: content });
  if (credits) return credits;

  // Nothing of the answer arrived and all there is to say is "try again": a line of text says it, without a card.
  const advisesRetry = error.recoverable !== false && content.replace(LEADING_ERROR, "").trim() === "";
  if (normalizeErrorCode(error.code) === "stream_read" && advisesRetry) {
    return { code: "stream_read", content: t("chat:providerError.stream_read") };
  }
  return chatErrorPresentation(error.code, error.message, error.recoverable, error.reason);
}
