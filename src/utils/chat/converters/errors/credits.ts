import { t } from "#src/i18n/chat.ts";
import type { ErrorRecovery } from "../../timeline/records.ts";
import { classifyErrorChannel, ctaKindForCode, USER_CREDITS_INSUFFICIENT_CODE } from "./catalogue.ts";
import { MAX_ERROR_SCAN } from "./provider-codes.ts";

export type CreditErrorInput = {
  code?: string | undefined;
  statusCode?: number | null | undefined;
  message?: string | undefined;
  providerMessage?: string | undefined;
};

const EMBEDDED_CREDITS_STATUS_RE = /^\s*(?:error:\s*)?(?:http|status|error code)[:=\s-]*(\d{3})\b/i;
const USER_CREDITS_ERROR_RE =
  /["']error["']\s*:\s*["'](?:user )?(?:insufficient[ _](?:user[ _])?credits|user_credits_insufficient)\b/i;
const USER_CREDITS_SUCCESS_FLAG_RE = /["']success["']\s*:\s*false\b/i;
const LEGACY_RESERVE_FAILED = "credit reserve failed";
const LEGACY_RESERVE_DENIED = "insufficient credits";

/**
 * The user's own credits are used up. Model services, too, answer 402 and speak of credits, so only the two exact
 * forms of our own cloud count.
 */
export function isUserCreditsInsufficientError(input: CreditErrorInput): boolean {
  const message = (input.message ?? "").slice(0, MAX_ERROR_SCAN);
  const status = input.statusCode ?? Number(EMBEDDED_CREDITS_STATUS_RE.exec(message)?.[1]);
  if (status !== 402 && status !== 507) return false;
  const scanned = [message, input.providerMessage].filter(Boolean).join(" ").slice(0, MAX_ERROR_SCAN);
  if (USER_CREDITS_ERROR_RE.test(scanned) && USER_CREDITS_SUCCESS_FLAG_RE.test(scanned)) return true;
  const lower = scanned.toLowerCase();
  return lower.includes(LEGACY_RESERVE_FAILED) && lower.includes(LEGACY_RESERVE_DENIED);
}

export function userCreditsErrorPresentation(
  input: CreditErrorInput,
): { content: string; errorRecovery: ErrorRecovery } | undefined {
  const code = USER_CREDITS_INSUFFICIENT_CODE;
  if (input.code?.trim() !== code && !isUserCreditsInsufficientError(input)) return undefined;
  const content = t(`chat:providerError.${code}`);
  const kind = ctaKindForCode(code);
  return {
    content,
    errorRecovery: {
      code,
      channel: classifyErrorChannel(code, false),
      errorType: kind ? "needs_action" : "unrecoverable",
      reason: content,
      ...(kind && { cta: { kind, label: t(`notice:errorRecovery.cta.${kind}`) } }),
    },
  };
}
