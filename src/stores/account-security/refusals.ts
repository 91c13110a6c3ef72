import { AuthProxyError, hasUnknownOutcome } from "#src/services/account/index.ts";

/** What went wrong; each has its sentence in the texts of the account. */
export type Problem =
  | "noVerificationMethod"
  | "methodLoadFailed"
  | "rateLimited"
  | "sendFailed"
  | "verifyFailed"
  | "invalidPassword"
  | "invalidCode"
  | "flowExpired"
  | "flowLocked"
  | "invalidIdentifier"
  | "sameAsCurrent"
  | "sameAsPrimary"
  | "alreadyBound"
  | "policyViolation"
  | "samePassword"
  | "unsupported"
  | "blockedByDevices"
  | "blockedByPlan"
  | "inProgress"
  | "nothingChanged"
  | "unconfirmed"
  | "fallback";

/** What the cloud means by its reasons. */
export const reasons: Record<string, Problem> = {
  NO_VERIFICATION_METHOD: "noVerificationMethod",
  INVALID_CHANNEL: "noVerificationMethod",
  RECOVERY_EMAIL_SEND_FAILED: "sendFailed",
  INVALID_IDENTIFIER: "invalidIdentifier",
  SAME_AS_CURRENT: "sameAsCurrent",
  RECOVERY_EMAIL_SAME_AS_PRIMARY: "sameAsPrimary",
  SAME_AS_PRIMARY: "sameAsPrimary",
  IDENTIFIER_ALREADY_BOUND: "alreadyBound",
  RECOVERY_EMAIL_CONFLICT: "alreadyBound",
  PASSWORD_POLICY_VIOLATION: "policyViolation",
  SAME_AS_OLD_PASSWORD: "samePassword",
  DELETION_BLOCKED_BY_DEVICES: "blockedByDevices",
  DELETION_BLOCKED_ACTIVE_SUBSCRIPTION: "blockedByPlan",
  DELETION_IN_PROGRESS: "inProgress",
  // Of the service behind the cloud, which may come with a reason from above.
  AUTH0018: "policyViolation",
  IAM_REQUEST_FAILED: "unsupported",
  AUTH0016: "unsupported",
  PASSWORD_CHANGE_FAILED: "unsupported",
  AUTH0019: "unsupported",
  PASSWORD_CHANGE_UNAVAILABLE_IN_DEV: "unsupported",
  AUTH0020: "unsupported",
  PASSWORD_CHANGE_UPSTREAM_UNSUPPORTED: "unsupported",
};
/** The password or the code was wrong. */
export const wrongSecret = ["INVALID_CODE", "AUTH0017", "INVALID_CURRENT_PASSWORD"];
/** The cloud has closed the way; it has to be gone from its beginning. */
export const endings: Record<string, Problem> = {
  FLOW_EXPIRED: "flowExpired",
  FLOW_INVALID: "flowExpired",
  FLOW_LOCKED: "flowLocked",
};

export const statusOf = (error: unknown): number | undefined =>
  error instanceof AuthProxyError ? error.status : undefined;

/** What the cloud calls it: its reason, and a code that may say more. */
export const namesOf = (error: unknown): string[] =>
  error instanceof AuthProxyError ? [error.reason.toUpperCase(), error.code.toUpperCase()] : [];

const refusals = [...Object.keys(reasons), ...wrongSecret, ...Object.keys(endings)];

/**
 * Whether a change may have happened although it failed. What breaks within the cloud may have done it before, whatever
 * reason it gives, unless that is a refusal.
 */
export const mayHaveHappened = (error: unknown): boolean =>
  hasUnknownOutcome(error) ||
  ((statusOf(error) ?? 0) >= 500 && !namesOf(error).some((name) => refusals.includes(name)));
