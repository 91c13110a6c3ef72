import {
  asJson,
  isQcapSuccessEnvelope,
  parseEnvelope,
  qcapFetch,
  type Envelope,
  type QcapJsonInit,
} from "#src/utils/qcap/index.ts";
import {
  crossedSessionBoundary,
  getSessionEpoch,
  requireNoOtherSession,
  requireSameSession,
  session,
} from "#src/utils/session/index.ts";
import {
  asAuthProxyError,
  AuthProxyError,
  isRevokedSessionError,
  isTerminalAuthError,
  shouldRefreshVornAccessToken,
} from "./auth-proxy-error.ts";
import { authProxyTimeoutSignal, getVornDeviceAccessToken, replaceAccessToken } from "./device-tokens.ts";

export type AuthedInit = QcapJsonInit & {
  /** Exactly this token, for callers that hold the refresh lease: such a call never refreshes. */
  pinnedAccessToken?: string;
  /** Default true: a session that can't be renewed is reported expired. */
  markSessionExpiredOnAuthFailure?: boolean;
};
export type AuthedAnswer = { status: number; data: unknown; env: Envelope };
/** Admits an answer that isn't a plain success. */
type Accepts = (status: number, envelope: Envelope) => boolean;

/**
 * Asks the gateway as the signed-in account and answers the `data` of a success. A token that was refused is renewed
 * once. Fails with `AuthProxyError`, or with `SessionBoundaryError` when the account changed meanwhile.
 */
export async function vornAuthedQcapJSON(
  method: string,
  path: string,
  init: AuthedInit = {},
  retryAuth = true,
): Promise<unknown> {
  return (await ask(method, path, init, () => false, retryAuth)).data;
}

/** The same with its status, for answers that aren't plain successes. Never reports the session expired. */
export const vornAuthedQcapJSONWithStatus = (
  method: string,
  path: string,
  init: QcapJsonInit = {},
  acceptEnvelope: Accepts = () => false,
  retryAuth = true,
): Promise<AuthedAnswer> =>
  ask(method, path, { ...init, markSessionExpiredOnAuthFailure: false }, acceptEnvelope, retryAuth);

async function ask(
  method: string,
  path: string,
  init: AuthedInit,
  accepts: Accepts,
  retryAuth: boolean,
): Promise<AuthedAnswer> {
  const { pinnedAccessToken, markSessionExpiredOnAuthFailure = true, ...request } = init;
  const epoch = getSessionEpoch();
  const expired = (why: string) => {
    if (markSessionExpiredOnAuthFailure && !crossedSessionBoundary(epoch)) {
      session.reportExpired(`vorn authed qcap: ${why}`);
    }
  };

  const token =
    pinnedAccessToken ??
    (await getVornDeviceAccessToken().catch((error: unknown) => {
      if (isTerminalAuthError(error)) expired("no device token");
      throw asAuthProxyError(error);
    }));
  requireSameSession(epoch);
  try {
    const answer = await send(method, path, request, token, accepts);
    requireSameSession(epoch);
    return answer;
  } catch (error) {
    const failure = asAuthProxyError(error);
    if (!(failure instanceof AuthProxyError)) throw failure;
    requireNoOtherSession(epoch);
    const isRevoked = isRevokedSessionError(failure);
    if (pinnedAccessToken !== undefined || !(isRevoked || shouldRefreshVornAccessToken(failure))) throw failure;
    if (retryAuth) {
      const renewed = await replaceAccessToken(token).catch((error: unknown) => {
        throw asAuthProxyError(error);
      });
      requireNoOtherSession(epoch);
      if (renewed) return ask(method, path, init, accepts, false);
    }
    if (isRevoked) expired("session token revoked");
    else if (retryAuth) expired("refresh failed");
    throw failure;
  }
}

async function send(
  method: string,
  path: string,
  { headers, signal, ...init }: QcapJsonInit,
  token: string,
  accepts: Accepts,
): Promise<AuthedAnswer> {
  const response = await qcapFetch(method, path, {
    ...asJson({ ...init, headers: { ...headers, Authorization: `Bearer ${token}` } }),
    signal: signal ?? authProxyTimeoutSignal(),
  });
  const { status, ok } = response;
  const env = parseEnvelope(await response.text());
  if (env && ((ok && isQcapSuccessEnvelope(env)) || accepts(status, env))) return { status, data: env.data, env };
  throw new AuthProxyError(
    status,
    env ?? { code: ok ? "bad_response" : "http", message: `auth-proxy error: HTTP ${status}` },
  );
}
