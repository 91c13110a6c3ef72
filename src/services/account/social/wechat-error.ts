import { isRecord } from "#shared/readers.ts";
import { t } from "#src/i18n/auth.ts";
import { QcapEnvelopeError } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";

const texts = {
  REGION_UNAVAILABLE: "auth:wechat.errors.regionUnavailable",
  TICKET_INVALID: "auth:wechat.errors.startAgain",
  TICKET_EXPIRED: "auth:wechat.errors.startAgain",
  CODE_EXPIRED: "auth:wechat.errors.startAgain",
  ACCOUNT_LINKING_CONFLICT: "auth:wechat.errors.linkedElsewhere",
  PHONE_INVALID: "auth:errors.invalidPhone",
  SMS_CODE_INVALID: "auth:errors.invalidCode",
  SMS_CODE_LOCKED: "auth:errors.flowLocked",
  SMS_CODE_EXPIRED: "auth:errors.flowExpired",
  ACCOUNT_DEACTIVATED: "auth:errors.accountDeactivated",
  RATE_LIMITED: "auth:errors.rateLimited",
  UPSTREAM_UNAVAILABLE: "auth:errors.cloudUnreachable",
  IN_PROGRESS: "auth:wechat.errors.inProgress",
  REFUSED: "auth:wechat.errors.failed",
  BUNDLE_INCOMPLETE: "auth:wechat.errors.failed",
  SESSION_COMMIT_FAILED: "auth:wechat.errors.failed",
} as const;
export type WechatAuthCode = keyof typeof texts;

type Details = Partial<Pick<WechatAuthError, "reason" | "status" | "retryAfterSeconds">> & ErrorOptions;

/** Its message can be shown. */
export class WechatAuthError extends Error {
  override readonly name = "WechatAuthError";
  readonly code: WechatAuthCode;
  readonly reason: string;
  readonly status: number;
  /** 0 when the cloud doesn't say. */
  readonly retryAfterSeconds: number;

  constructor(code: WechatAuthCode, { reason = "", status = 0, retryAfterSeconds = 0, cause }: Details = {}) {
    // The cloud has a reason of its own.
    const isNamed = code === "REFUSED" && reason;
    super(isNamed ? t("auth:errors.loginFailedWithReason", { reason }) : t(texts[code]), { cause });
    this.code = code;
    this.reason = reason;
    this.status = status;
    this.retryAfterSeconds = retryAfterSeconds;
  }
}

const byReason: Partial<Record<string, WechatAuthCode>> = {
  SOCIAL_TICKET_INVALID: "TICKET_INVALID",
  SOCIAL_TICKET_EXPIRED: "TICKET_EXPIRED",
  SOCIAL_WECHAT_CODE_EXPIRED: "CODE_EXPIRED",
  SOCIAL_ACCOUNT_LINKING_CONFLICT: "ACCOUNT_LINKING_CONFLICT",
  SOCIAL_IDENTITY_ALREADY_IN_USE: "ACCOUNT_LINKING_CONFLICT",
  INVALID_IDENTIFIER: "PHONE_INVALID",
  INVALID_CODE: "SMS_CODE_INVALID",
  AUTH_TOKEN_INVALID: "SMS_CODE_INVALID",
  FLOW_LOCKED: "SMS_CODE_LOCKED",
  FLOW_EXPIRED: "SMS_CODE_EXPIRED",
  ACCOUNT_DEACTIVATED: "ACCOUNT_DEACTIVATED",
};
const byStatus: Partial<Record<number, WechatAuthCode>> = { 429: "RATE_LIMITED", 401: "CODE_EXPIRED" };

export function normalizeWechatError(cause: unknown): Error {
  if (cause instanceof WechatAuthError || cause instanceof SessionBoundaryError) return cause;
  if (!(cause instanceof QcapEnvelopeError)) return new WechatAuthError("UPSTREAM_UNAVAILABLE", { cause });
  const { reason, status, meta } = cause;
  const wait = Number(isRecord(meta) ? meta["retry_after"] : 0);
  // A cloud that says no was reached.
  const other = status >= 400 && status < 500 ? "REFUSED" : "UPSTREAM_UNAVAILABLE";
  return new WechatAuthError(byReason[reason] ?? byStatus[status] ?? other, {
    reason,
    status,
    retryAfterSeconds: Number.isFinite(wait) && wait > 0 ? Math.ceil(wait) : 0,
    cause,
  });
}
