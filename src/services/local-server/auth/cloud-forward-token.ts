import {
  getAiAccessTokenOptional,
  getVornDeviceAccessToken,
  hasAgentAccessToken,
  refreshAiAccessTokenOptional,
  refreshTokenViaAuthProxy,
} from "#src/services/account/index.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";

/** "agent" for the AI services, "vorn" for the account and its devices, "firmware" for who installs what those run on. */
export type CloudAudience = "agent" | "vorn" | "firmware";

/** The account's token. What a device gets of it is for `credentialFor` to say. */
export async function getCloudForwardAuthToken(
  forceRefresh = false,
  audience: CloudAudience = "agent",
): Promise<string | undefined> {
  const { check } = standingNow();
  const token = await { agent: agentToken, vorn: deviceFamilyToken, firmware: identityToken }[audience](forceRefresh);
  check();
  return token;
}

async function deviceFamilyToken(forceRefresh: boolean): Promise<string> {
  const { check } = standingNow();
  if (forceRefresh) await refreshTokenViaAuthProxy();
  check();
  return getVornDeviceAccessToken();
}

/** Older sign-ins have a token that says who somebody is, and that service wants it first. Without any it asks openly. */
async function identityToken(forceRefresh: boolean): Promise<string | undefined> {
  const stored = () => tokenStorage.getIdToken() ?? tokenStorage.getAccessToken();
  const isStale = forceRefresh || !stored() || tokenStorage.isTokenExpiringSoon();
  if (isStale && tokenStorage.getRefreshToken()) await refreshTokenViaAuthProxy().catch(() => {});
  return stored();
}

async function agentToken(forceRefresh: boolean): Promise<string | undefined> {
  if (hasAgentAccessToken()) return forceRefresh ? refreshAiAccessTokenOptional() : getAiAccessTokenOptional();
  if (forceRefresh && tokenStorage.getRefreshToken()) return (await refreshTokenViaAuthProxy())?.access_token;
  return tokenStorage.getIdToken() ?? tokenStorage.getAccessToken();
}

export const cloudAuthorization = (token: string | undefined): Record<string, string> =>
  token ? { "X-Cloud-Authorization": `Bearer ${token}` } : {};
