import type { VornTokenBundle } from "#shared/cloud-protocol.ts";
import { crossedSessionBoundary, session, type Standing, standingNow } from "#src/utils/session/index.ts";
import { AuthProxyError, isRevokedSessionError } from "../auth-proxy-error.ts";
import { refreshTokenViaAuthProxyOnce } from "../device-tokens.ts";
import { withRefreshLease } from "../refresh-lease.ts";
import { persistVornAuthBundle } from "../token-bundles.ts";

const MFA_ROTATION_DEADLINE_MS = 30_000;

/** Performs the change with this access token. The answer brings new tokens for the session. */
type Post = (accessToken: string, deadline: AbortSignal) => Promise<{ token: VornTokenBundle }>;

/**
 * Changes the second factor of the account, which replaces the session's tokens. No other window refreshes meanwhile
 * with a token that is about to die.
 */
export function runMfaRotation(post: Post): Promise<void> {
  const standing = standingNow();
  return withRefreshLease(async () => {
    const deadline = AbortSignal.timeout(MFA_ROTATION_DEADLINE_MS);
    const rotate = async () => {
      const { token } = await post(await mintAccessToken(standing, deadline), deadline);
      standing.check();
      persistVornAuthBundle(token);
    };
    try {
      await rotate();
    } catch (error) {
      if (!isRevokedSessionError(error)) throw error;
      await rotate();
    }
  });
}

async function mintAccessToken(standing: Standing, deadline: AbortSignal): Promise<string> {
  standing.check();
  const refreshed = await refreshTokenViaAuthProxyOnce(deadline);
  if (refreshed) return refreshed.access_token;
  if (!crossedSessionBoundary(standing)) session.reportExpired("mfa rotation: refresh failed");
  throw new AuthProxyError(401, {
    code: "unauthorized",
    reason: "AUTH_TOKEN_INVALID",
    message: "access_token refresh failed",
  });
}
