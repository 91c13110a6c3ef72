import {
  asJson,
  isQcapSuccessEnvelope,
  parseEnvelope,
  qcapFetch,
  type Envelope,
  type QcapJsonInit,
} from "#src/utils/qcap/index.ts";
import { crossedSessionBoundary, requireNoOtherSession, session, standingNow } from "#src/utils/session/index.ts";
import {
  asAuthProxyError,
  AuthProxyError,
  isRevokedSessionError,
  isTerminalAuthError,
  shouldRefreshVornAccessToken,
} from "./auth-proxy-error.ts";
import { authProxyTimeoutSignal, getVornDeviceAccessToken, replaceAccessToken } from "./device-tokens.ts";
import { sendRenewing } from "./renewal.ts";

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
  const standing = standingNow();
  const expired = (why: string) => {
    if (markSessionExpiredOnAuthFailure && !crossedSessionBoundary(standing))
      session.reportExpired(`vorn authed qcap: ${why}`);
  };

  const first =
    pinnedAccessToken ??
    (await getVornDeviceAccessToken().catch((error: unknown) => {
      if (isTerminalAuthError(error)) expired("no device token");
      throw asAuthProxyError(error);
    }));
  standing.check();
  let [isRenewed, isWithoutToken] = [false, false];
  const outcome = await sendRenewing<AuthedAnswer | AuthProxyError>(standing, first, {
    send: (token) => send(method, path, request, token, accepts).catch(refusalIn),
    isRefused: (outcome) => retryAuth && pinnedAccessToken === undefined && isAboutToken(outcome),
    replace: async (refused) => {
      const other = await replaceAccessToken(refused).catch((error: unknown) => {
        throw asAuthProxyError(error);
      });
      isRenewed = other !== undefined;
      isWithoutToken = !isRenewed;
      return other;
    },
  });
  if (!(outcome instanceof AuthProxyError)) {
    standing.check();
    return outcome;
  }
  requireNoOtherSession(standing);
  // Whoever has just got a token is signed in, whatever this one service says.
  const isRevoked = pinnedAccessToken === undefined && !isRenewed && isRevokedSessionError(outcome);
  if (isRevoked) expired("session token revoked");
  else if (isWithoutToken) expired("refresh failed");
  throw outcome;
}

/** A refusal is an answer, too; other failures stay what they are. */
function refusalIn(error: unknown): AuthProxyError {
  const failure = asAuthProxyError(error);
  if (failure instanceof AuthProxyError) return failure;
  throw failure;
}
const isAboutToken = (outcome: unknown) => isRevokedSessionError(outcome) || shouldRefreshVornAccessToken(outcome);

async function send(
  method: string,
  path: string,
  { headers, signal, ...init }: QcapJsonInit,
  token: string | undefined,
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
