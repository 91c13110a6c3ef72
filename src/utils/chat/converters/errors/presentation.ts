import { t } from "#src/i18n/chat.ts";
import type { ErrorRecovery } from "../../timeline/records.ts";
import {
  classifyErrorChannel,
  ctaKindForCode,
  deniesRetryEntry,
  errorCopyCode,
  isKnownErrorCode,
  isModelLayerCode,
  normalizeErrorCode,
  rendersAsProviderError,
} from "./catalogue.ts";

export type ChatErrorPresentation = { code: string; content: string; errorRecovery?: ErrorRecovery };

const MAX_CHAT_ERROR_TEXT_CHARS = 2000;
const LOGGED_CHARS = 200;
const TOO_LARGE =
  /^attachment ([1-9]\d{0,3}) exceeds the ([1-9]\d{0,9})-byte chat reading limit; compress or split it before sending again$/;

/** What the user reads of a failed turn. The words of the server are never shown. */
export function chatErrorPresentation(
  rawCode?: unknown,
  message?: string,
  recoverable?: boolean,
  reason?: string,
): ChatErrorPresentation {
  const code = normalizeErrorCode(rawCode);
  const said = (message ?? "").trim().slice(0, MAX_CHAT_ERROR_TEXT_CHARS);
  if (!isKnownErrorCode(code) && said) {
    console.warn(
      "[chat] unclassified backend error surfaced to the user",
      code || "(none)",
      said.slice(0, LOGGED_CHARS),
    );
  }
  const tooLarge = rawCode === "bad_request" && reason === "attachment_too_large";
  const content = tooLarge ? tooLargeText(message ?? "") : errorText(code, said);
  if (!code || !rendersAsProviderError(code)) return { code, content };

  const channel = classifyErrorChannel(code, recoverable);
  const kind = ctaKindForCode(code);
  const passes = channel === "C" && isModelLayerCode(code) && !deniesRetryEntry(code);
  return {
    code,
    content,
    errorRecovery: {
      code,
      channel,
      errorType: channel === "C" ? "retryable" : kind ? "needs_action" : "unrecoverable",
      reason: content,
      ...(tooLarge && { reasonCode: "attachment_too_large" }),
      ...(passes && { degradeInfo: t("notice:errorRecovery.retryableHint") }),
      ...(kind && { cta: { kind, label: t(`notice:errorRecovery.cta.${kind}`) } }),
    },
  };
}

/** What a failure says, in the language that the user has chosen since. */
export function inLanguageOfNow(recovery: ErrorRecovery): ErrorRecovery {
  const { code, reasonCode, degradeInfo, cta } = recovery;
  if (reasonCode || !isKnownErrorCode(code)) return recovery;
  return {
    ...recovery,
    reason: errorText(code, ""),
    ...(degradeInfo !== undefined && { degradeInfo: t("notice:errorRecovery.retryableHint") }),
    ...(cta && { cta: { ...cta, label: t(`notice:errorRecovery.cta.${cta.kind}`) } }),
  };
}

function errorText(code: string, said: string): string {
  if (isKnownErrorCode(code)) return t(`chat:providerError.${errorCopyCode(code, false)}`);
  return said || code ? t("chat:chatError.unknownFailure") : t("chat:chatError.fallback");
}

function tooLargeText(message: string): string {
  const [, number, bytes] = TOO_LARGE.exec(message) ?? [];
  if (!number) return t("chat:attachmentError.tooLarge");
  const limit = Number(bytes) / 1_048_576;
  return t("chat:attachmentError.tooLargeAt", { number, limit: Math.floor(limit * 100) / 100 || limit });
}
