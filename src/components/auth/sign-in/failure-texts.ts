import "#src/i18n/auth.ts";
import { t } from "#src/i18n/onboarding.ts";
import {
  AuthProxyError,
  isRateLimitedError,
  isStepUpTxnNotFoundError,
  isUpgradeRequiredError,
  retryAfterSeconds,
} from "#src/services/account/index.ts";
import type { Region } from "#shared/regions.ts";
import { CloudMissingError, SessionBoundaryError } from "#src/utils/session/index.ts";

/** What went wrong, and where the user can mend it. */
export type Fault =
  | {
      at: "identifier" | "password" | "repeated" | "code" | "all";
      text: string;
      /** Where what was typed is right. */
      region?: Region | undefined;
    }
  /** The cloud wants a while to pass before the next code; its countdown tells how long. */
  | { at: "pause" };

/** What can be wrong with what was typed, found without asking the cloud. */
export type Mistake = "noIdentifier" | "badIdentifier" | "otherRegion" | "noPassword" | "noCodeSent" | "badCode";

const unlisted = {
  REQUEST_VALIDATION_FAILED: "auth:errors.requestInvalid",
  ACCOUNT_DEACTIVATED: "auth:errors.accountDeactivated",
} as const;

const onScreens = {
  ...unlisted,
  INVALID_CODE: "auth:errors.invalidCode",
  FLOW_EXPIRED: "auth:errors.flowExpired",
  FLOW_INVALID: "auth:errors.flowExpired",
  FLOW_LOCKED: "auth:errors.flowLocked",
  RATE_LIMIT_EXCEEDED: "auth:errors.rateLimited",
  RATE_LIMITED_IP: "auth:errors.rateLimited",
} as const;

const onWelcome = {
  mistakes: {
    noPassword: "onboarding:desktopWelcome.validation.passwordRequired",
    noCodeSent: "onboarding:desktopWelcome.errors.flowExpired",
    badCode: "onboarding:desktopWelcome.validation.codeRequired",
  },
  reasons: {
    ...unlisted,
    INVALID_IDENTIFIER: "onboarding:desktopWelcome.errors.invalidIdentifier",
    INVALID_CODE: "onboarding:desktopWelcome.errors.invalidCode",
    AUTH_TOKEN_INVALID: "onboarding:desktopWelcome.errors.credentialsIncorrect",
    FLOW_EXPIRED: "onboarding:desktopWelcome.errors.flowExpired",
    FLOW_INVALID: "onboarding:desktopWelcome.errors.flowExpired",
    FLOW_LOCKED: "onboarding:desktopWelcome.errors.flowLocked",
    RATE_LIMIT_EXCEEDED: "onboarding:desktopWelcome.errors.rateLimited",
    RATE_LIMITED_IP: "onboarding:desktopWelcome.errors.rateLimited",
    UPSTREAM_AUTH_UNAVAILABLE: "onboarding:desktopWelcome.errors.upstreamUnavailable",
  },
  stepUpExpired: "onboarding:desktopWelcome.errors.stepUpExpired",
  upgradeRequired: "onboarding:desktopWelcome.errors.upgradeRequired",
  otherReason: "onboarding:desktopWelcome.errors.signInFailed",
} as const;

const welcome = (
  badIdentifier: `onboarding:desktopWelcome.validation.valid${"Email" | "CnPhone"}`,
  otherRegion: `auth:errors.${"phone" | "email"}IsOtherRegion`,
) => ({ ...onWelcome, mistakes: { ...onWelcome.mistakes, noIdentifier: badIdentifier, badIdentifier, otherRegion } });

/** Each place of signing in has its own words for mistakes and for the reasons of the cloud. */
const places = {
  email: {
    mistakes: {
      noIdentifier: "auth:errors.emailRequired",
      badIdentifier: "auth:errors.emailInvalid",
      otherRegion: "auth:errors.phoneIsOtherRegion",
      noPassword: "auth:errors.emailPasswordRequired",
      noCodeSent: "auth:errors.sendCodeFirst",
      badCode: "auth:errors.codeRequired",
    },
    reasons: {
      ...onScreens,
      AUTH_TOKEN_INVALID: "auth:errors.emailOrPasswordIncorrect",
      CRYPTO_KEY_EXPIRED: "auth:errors.sessionExpired",
      CRYPTO_KEY_NOT_FOUND: "auth:errors.sessionExpired",
      CRYPTO_DECRYPT_FAILED: "auth:errors.authFailed",
      CRYPTO_NONCE_REUSED: "auth:errors.authFailed",
      INVALID_IDENTIFIER: "auth:errors.invalidEmail",
      UPSTREAM_AUTH_UNAVAILABLE: "auth:errors.authUnavailable",
    },
    stepUpExpired: "auth:loginPage.stepUp.sessionExpired",
    upgradeRequired: "auth:loginPage.errors.upgradeRequired",
    otherReason: "auth:errors.loginFailedWithReason",
  },
  phone: {
    mistakes: {
      noIdentifier: "auth:errors.phoneRequired",
      badIdentifier: "auth:errors.invalidPhone",
      otherRegion: "auth:errors.emailIsOtherRegion",
      noPassword: "auth:errors.passwordRequired",
      noCodeSent: "auth:errors.sendCodeFirst",
      badCode: "auth:errors.codeRequired",
    },
    reasons: {
      ...onScreens,
      AUTH_TOKEN_INVALID: "auth:errors.accountOrPasswordIncorrect",
      INVALID_IDENTIFIER: "auth:errors.invalidPhone",
    },
    stepUpExpired: "auth:loginPage.stepUp.sessionExpired",
    upgradeRequired: "auth:loginPage.errors.upgradeRequired",
    otherReason: "auth:errors.loginFailedWithReason",
  },
  welcomeEmail: welcome("onboarding:desktopWelcome.validation.validEmail", "auth:errors.phoneIsOtherRegion"),
  welcomePhone: welcome("onboarding:desktopWelcome.validation.validCnPhone", "auth:errors.emailIsOtherRegion"),
} as const;

export type SignInPlace = keyof typeof places;

export const mistakeText = (place: SignInPlace, mistake: Mistake): string => t(places[place].mistakes[mistake]);

/** What went wrong and what to do about it. The cloud speaks for itself only where nothing here fits. */
export function failureText(place: SignInPlace, error: unknown): string {
  const texts = places[place];
  if (isStepUpTxnNotFoundError(error)) return t(texts.stepUpExpired);
  if (isUpgradeRequiredError(error)) return t(texts.upgradeRequired);
  if (error instanceof CloudMissingError) return t("auth:errors.noCloud");
  if (error instanceof SessionBoundaryError) return t("auth:errors.authFailed");
  if (!(error instanceof AuthProxyError)) return t("auth:errors.cloudUnreachable");
  const known = Object.entries(texts.reasons).find(([reason]) => reason === error.reason)?.[1];
  if (known) return t(known);
  if (isRateLimitedError(error)) return t(texts.reasons.RATE_LIMIT_EXCEEDED);
  if (error.said) return error.said;
  // What stands in front of the cloud answers without a reason.
  const reason = error.reason || error.code;
  return error.status >= 500 || !reason ? t("auth:errors.authUnavailable") : t(texts.otherReason, { reason });
}

/** The same for a code that couldn't be sent. */
export function sendFault(place: SignInPlace, error: unknown): Fault {
  if (!isRateLimitedError(error)) return { at: "all", text: failureText(place, error) };
  return retryAfterSeconds(error) ? { at: "pause" } : { at: "all", text: t("auth:errors.sendCodeTooFrequent") };
}
