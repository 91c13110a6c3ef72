import { t } from "#src/i18n/profile.ts";
import { AuthProxyError, isRateLimitedError } from "#src/services/account/index.ts";
import { NothingChangedError, UnconfirmedError } from "#src/stores/account-security/index.ts";

const reasons = {
  CHALLENGE_INVALID: "invalidCode",
  INVALID_CODE: "invalidCode",
  CHALLENGE_EXPIRED: "codeExpired",
  CHALLENGE_TOO_MANY_ATTEMPTS: "tooManyAttempts",
  FLOW_LOCKED: "tooManyAttempts",
  RATE_LIMITED: "rateLimited",
  STEP_UP_TXN_NOT_FOUND: "sessionExpired",
  FLOW_EXPIRED: "sessionExpired",
} as const;

/** What is wrong with a code; the cloud speaks for itself only where nothing here fits. */
export function formatMfaError(error: unknown): string {
  if (error instanceof NothingChangedError) return t("profile:twoFactor.errors.nothingChanged");
  if (error instanceof UnconfirmedError) return t("profile:twoFactor.errors.unconfirmed");
  if (isRateLimitedError(error)) return t("profile:twoFactor.errors.rateLimited");
  const { reason, said } = error instanceof AuthProxyError ? error : { reason: "", said: "" };
  const known = Object.entries(reasons).find(([one]) => one === reason.toUpperCase())?.[1];
  return (!known && said) || t(`profile:twoFactor.errors.${known ?? "generic"}`);
}

export function formatPasswordError(error: unknown): string {
  const { status, said } = error instanceof AuthProxyError ? error : { status: 0, said: "" };
  if (isRateLimitedError(error)) return t("profile:twoFactor.errors.rateLimited");
  if ([400, 401, 403].includes(status)) return t("profile:twoFactor.errors.invalidPassword");
  return said || t("profile:twoFactor.errors.generic");
}
