import { constant, filledText, flag, finite, optional, or, record, text } from "#shared/readers.ts";
import { normalizeCnPhone } from "#src/utils/account-identifiers.ts";
import { qcapJSON } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError, sessionNumber } from "#src/utils/session/index.ts";
import { completeBundle, persistLoginBundle } from "../token-bundles.ts";
import { sessionFields, SOCIAL_TOKEN_PATH } from "./session-fields.ts";
import { WechatAttempt, type PendingWechatSignIn } from "./wechat-attempt.ts";
import { normalizeWechatError, WechatAuthError } from "./wechat-error.ts";

const REQUEST_TIMEOUT = 15_000;

const phoneRequired = record({
  pending: constant("phone_required"),
  pending_ticket: or(text(4096), ""),
  ticket_expires_in: or(finite, 0),
  wechat_nickname: optional(filledText(200)),
});
const sentCode = or(record({ ok: or(flag, true), cooldown_seconds: or(finite, 0) }), { ok: true, cooldown_seconds: 0 });

async function requestWechatJSON(
  attempt: WechatAttempt,
  path: string,
  body: Record<string, unknown>,
): Promise<unknown> {
  const signal = AbortSignal.any([attempt.signal, AbortSignal.timeout(REQUEST_TIMEOUT)]);
  const answer = await qcapJSON("POST", path, { body, signal });
  attempt.check();
  if (signal.aborted) throw new WechatAuthError("UPSTREAM_UNAVAILABLE");
  return answer;
}

export type WechatSignIn = { status: "authenticated"; sessionEpoch: number } | PendingWechatSignIn;

/** Redeems the code of WeChat's page. An identity without an account has to name a phone number first. */
export async function beginWechatSignIn(code: string): Promise<WechatSignIn> {
  if (!code.trim()) throw new WechatAuthError("CODE_EXPIRED");
  const attempt = new WechatAttempt();
  try {
    const answer = await requestWechatJSON(attempt, SOCIAL_TOKEN_PATH, {
      provider: "wechat",
      code: code.trim(),
      link_social_identity: false,
      ...sessionFields,
    });
    const pending = phoneRequired(answer);
    if (!pending) return { status: "authenticated", sessionEpoch: commitWechatSession(attempt, answer) };
    return attempt.waitForPhone(pending.pending_ticket, pending.ticket_expires_in, pending.wechat_nickname);
  } catch (error) {
    const failure = pendingError(attempt, error);
    attempt.end(failure);
    throw failure;
  }
}

/** Answers the seconds until the next code. */
export const sendWechatPhoneCode = (
  pending: PendingWechatSignIn,
  phone: string,
): Promise<{ cooldownSeconds: number }> =>
  withPending(pending, async (attempt, pending_ticket) => {
    const body = { pending_ticket, phone: normalizeCnPhone(phone) };
    const sent = sentCode(await requestWechatJSON(attempt, `${SOCIAL_TOKEN_PATH}/phone/send-code`, body));
    if (!sent?.ok) throw new WechatAuthError("UPSTREAM_UNAVAILABLE");
    return { cooldownSeconds: Math.max(0, Math.ceil(sent.cooldown_seconds)) };
  });

/** Signs in with the phone number; answers the session that has begun. */
export const completeWechatSignIn = (pending: PendingWechatSignIn, phone: string, typedCode: string): Promise<number> =>
  withPending(pending, async (attempt, pending_ticket) => {
    const code = typedCode.trim();
    if (!/^\d{6}$/.test(code)) throw new WechatAuthError("SMS_CODE_INVALID");
    const body = { pending_ticket, phone: normalizeCnPhone(phone), code, ...sessionFields };
    return commitWechatSession(attempt, await requestWechatJSON(attempt, `${SOCIAL_TOKEN_PATH}/complete`, body));
  });

async function withPending<Result>(
  { id, expiresAt }: PendingWechatSignIn,
  run: (attempt: WechatAttempt, ticket: string) => Promise<Result>,
): Promise<Result> {
  if (Date.now() >= expiresAt) throw new WechatAuthError("TICKET_EXPIRED");
  const attempt = WechatAttempt.active;
  if (attempt?.pending?.id !== id) throw new WechatAuthError("TICKET_INVALID");
  return attempt.withTicket((ticket) =>
    run(attempt, ticket).catch((error: unknown) => {
      throw pendingError(attempt, error);
    }),
  );
}

/** What ended the attempt explains more than the request that was cut off by it. */
function pendingError(attempt: WechatAttempt, error: unknown): Error {
  if (error instanceof WechatAuthError) return error;
  try {
    attempt.check();
  } catch (ended) {
    if (!(error instanceof SessionBoundaryError)) return ended as Error;
  }
  return normalizeWechatError(error);
}

function commitWechatSession(attempt: WechatAttempt, answer: unknown): number {
  attempt.check();
  const bundle = completeBundle(answer);
  if (!bundle) throw new WechatAuthError("BUNDLE_INCOMPLETE");
  attempt.end();
  try {
    persistLoginBundle(bundle, attempt.standing);
  } catch (cause) {
    if (cause instanceof SessionBoundaryError) throw cause;
    throw new WechatAuthError("SESSION_COMMIT_FAILED", { cause });
  }
  return sessionNumber();
}

/** With a handle, only the attempt of that handle. */
export function cancelWechatSignIn(pending?: PendingWechatSignIn): void {
  const { active } = WechatAttempt;
  if (!pending || active?.pending?.id === pending.id) active?.end();
}

export function getPendingWechatSignIn(id: string): PendingWechatSignIn | undefined {
  const pending = WechatAttempt.active?.pending;
  return pending?.id === id ? pending : undefined;
}
