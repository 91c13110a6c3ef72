import { isRecord, text } from "#shared/readers.ts";
import { GatewayFailure, QcapEnvelopeError, type Envelope } from "#src/utils/qcap/index.ts";

/** A refused call of the account service. Screens choose their text by `reason` and `status`. */
export class AuthProxyError extends GatewayFailure {
  override readonly name = "AuthProxyError";
  /** Milliseconds since 1970, for a rate limit that is remembered. */
  retryAt?: number;

  /** `message` is for logs, where the cloud itself says nothing. */
  constructor(
    status: number,
    envelope: Omit<Envelope, "data">,
    message = `auth-proxy error: ${envelope.code ?? ""}/${envelope.reason ?? ""}`,
  ) {
    super(status, envelope, message);
  }
}

/** The same refusal as callers of the account service know it; other failures stay as they are. */
export function asAuthProxyError(error: unknown): unknown {
  if (!(error instanceof QcapEnvelopeError)) return error;
  const refusal = new AuthProxyError(error.status, { ...(error as Envelope), message: error.said }, error.message);
  refusal.mayHaveRun = error.mayHaveRun;
  return refusal;
}

/** An answer that says something else than it should. */
export const badAnswer = (reason: string, message: string, status = 200): AuthProxyError =>
  new AuthProxyError(status, { code: "bad_response", reason }, message);

const hasReason = (error: unknown, ...reasons: string[]): boolean =>
  error instanceof AuthProxyError && reasons.includes(error.reason.toUpperCase());

export function isAuthChallengeRequiredError(error: unknown): boolean {
  if (!(error instanceof AuthProxyError)) return false;
  return (
    hasReason(error, "CHALLENGE_REQUIRED") ||
    error.code.toLowerCase() === "step_up_required" ||
    error.message.toLowerCase().includes("challenge required")
  );
}

export type StepUpMeta = { stepUpId?: string; type?: string; action?: string };

/** What a refused sign-in says about the second factor that it waits for. */
export function stepUpMetaFromError(error: unknown): StepUpMeta {
  const meta = error instanceof AuthProxyError && isRecord(error.meta) ? error.meta : {};
  const found = { stepUpId: text()(meta["step_up_id"]), type: text()(meta["type"]), action: text()(meta["action"]) };
  return Object.fromEntries(Object.entries(found).filter(([, value]) => value !== undefined));
}

export const isRateLimitedError = (error: unknown): boolean =>
  hasReason(error, "RATE_LIMIT_EXCEEDED", "RATE_LIMITED_IP", "RATE_LIMITED") ||
  (error instanceof AuthProxyError && error.status === 429);

/** How long the cloud wants nobody to ask again; 0 when it doesn't say. */
export function retryAfterSeconds(error: unknown): number {
  const given = error instanceof AuthProxyError && isRecord(error.meta) ? error.meta["retry_after"] : undefined;
  const seconds = typeof given === "string" ? Number(given) : given;
  return typeof seconds === "number" && Number.isFinite(seconds) && seconds > 0 ? Math.ceil(seconds) : 0;
}

/** The sign-in that waited for a second factor is over; it has to start again. */
export const isStepUpTxnNotFoundError = (error: unknown): boolean =>
  hasReason(error, "STEP_UP_TXN_NOT_FOUND", "STEP_UP_NOT_FOUND");

export const isUpgradeRequiredError = (error: unknown): boolean =>
  hasReason(error, "CLIENT_UPGRADE_REQUIRED") || (error instanceof AuthProxyError && error.status === 426);

export const isRevokedSessionError = (error: unknown): boolean => hasReason(error, "AUTH_TOKEN_REVOKED");

/** A fresh access token may help. */
export const shouldRefreshVornAccessToken = (error: unknown): boolean =>
  error instanceof AuthProxyError &&
  error.status === 401 &&
  ["", "AUTH_TOKEN_INVALID", "AUTH_TOKEN_EXPIRED", "ACCESS_TOKEN_EXPIRED", "TOKEN_EXPIRED"].includes(
    error.reason.toUpperCase(),
  );

/** No token can be had any more: the user has to sign in. */
export const isTerminalAuthError = (error: unknown): boolean =>
  hasReason(error, "AUTH_TOKEN_MISSING", "AUTH_TOKEN_INVALID");

/** Nobody can tell whether it was carried out: no answer came, or none that says so. */
export const hasUnknownOutcome = (error: unknown): boolean =>
  !(error instanceof AuthProxyError) ||
  error.mayHaveRun ||
  error.code === "bad_response" ||
  (error.status >= 500 && error.reason === "");

/** A 401 for the signature of the request, or for a password or code that was mistyped. */
const NOT_THE_ACCOUNT = /^(QCAP_|CHALLENGE_|INVALID_(CODE|PASSWORD|CURRENT_PASSWORD|CREDENTIALS)$)/i;

/** The account itself refuses this client; no other try can help before a new sign-in. */
export const isAccountRefused = (error: unknown): boolean =>
  hasReason(error, "ACCOUNT_DEACTIVATED", "SUBJECT_MISMATCH") ||
  (error instanceof AuthProxyError && error.status === 401 && !NOT_THE_ACCOUNT.test(error.reason));
