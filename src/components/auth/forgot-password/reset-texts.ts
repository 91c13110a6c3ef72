import { t } from "#src/i18n/auth.ts";
import { finite } from "#shared/readers.ts";
import { AuthProxyError } from "#src/services/account/index.ts";

const reasons = {
  RECOVERY_EMAIL_SEND_FAILED: "recoverySendFailed",
  RECOVERY_EMAIL_CONFLICT: "recoveryConflict",
  INVALID_CODE: "invalidCode",
  FLOW_EXPIRED: "flowExpired",
  FLOW_INVALID: "flowInvalid",
  FLOW_LOCKED: "flowLocked",
  INVALID_CHANNEL: "invalidChannel",
  AUTH_TOKEN_INVALID: "authTokenInvalid",
  PASSWORD_POLICY_VIOLATION: "passwordPolicyViolation",
  SAME_AS_OLD_PASSWORD: "samePassword",
  RATE_LIMIT_EXCEEDED: "tooManyAttempts",
  RATE_LIMITED_IP: "tooManyAttempts",
  ACCOUNT_DEACTIVATED: "accountDeactivated",
  REQUEST_VALIDATION_FAILED: "requestInvalid",
  UPSTREAM_LOGTO_UNAVAILABLE: "authUnavailable",
  REDIS_UNAVAILABLE: "authUnavailable",
  POSTGRES_UNAVAILABLE: "authUnavailable",
  BLOCKLIST_CHECK_FAILED: "authUnavailable",
} as const;

export function formatForgotPasswordError(error: unknown, isPhone: boolean): string {
  if (!(error instanceof AuthProxyError)) return t("auth:errors.cloudUnreachable");
  if (error.reason === "INVALID_IDENTIFIER") return invalidIdentifier(isPhone);
  const known = Object.entries(reasons).find(([reason]) => reason === error.reason)?.[1];
  return (!known && error.said) || t(`auth:forgotPasswordPage.errors.${known ?? "passwordResetFailed"}`);
}

const ended = new Set(["FLOW_EXPIRED", "FLOW_INVALID", "FLOW_LOCKED", "AUTH_TOKEN_INVALID"]);

/** No further step of the same attempt can succeed: the text asks to start again. */
export const isAttemptOver = (error: unknown): boolean => error instanceof AuthProxyError && ended.has(error.reason);

export const invalidIdentifier = (isPhone: boolean): string =>
  t(isPhone ? "auth:forgotPasswordPage.errors.invalidPhone" : "auth:forgotPasswordPage.errors.invalidEmail");

/** Seconds until the channel takes another code; 0 when the refusal has another reason or doesn't say. */
export function rateLimitRetryAfter(error: unknown): number {
  if (!(error instanceof AuthProxyError) || !["RATE_LIMIT_EXCEEDED", "RATE_LIMITED_IP"].includes(error.reason))
    return 0;
  return Math.max(0, Math.ceil(finite(error.meta?.["retry_after"]) ?? 0));
}

const LEAST_LENGTH = 8;

/** What is wrong with a new password; undefined when it can be sent. */
export function validatePassword(password: string, repeated: string): "short" | "simple" | "different" | undefined {
  if (password.length < LEAST_LENGTH) return "short";
  if (!/\p{L}/u.test(password) || !/\d/.test(password)) return "simple";
  return password === repeated ? undefined : "different";
}
