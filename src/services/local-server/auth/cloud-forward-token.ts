import {
  getAiAccessTokenOptional,
  getVornDeviceAccessToken,
  hasAgentAccessToken,
  refreshAiAccessTokenOptional,
  refreshTokenViaAuthProxy,
} from "#src/services/account/index.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";

/** "agent" for the AI services, "vorn" for the account and its devices. */
export type CloudAudience = "agent" | "vorn";

/** The account's token. What a device gets of it is for `credentialFor` to say. */
export async function getCloudForwardAuthToken(
  forceRefresh = false,
  audience: CloudAudience = "agent",
): Promise<string | undefined> {
  const { check } = standingNow();
  const token = await (audience === "vorn" ? deviceFamilyToken(forceRefresh) : agentToken(forceRefresh));
  check();
  return token;
}

async function deviceFamilyToken(forceRefresh: boolean): Promise<string> {
  const { check } = standingNow();
  if (forceRefresh) await refreshTokenViaAuthProxy();
  check();
  return getVornDeviceAccessToken();
}

async function agentToken(forceRefresh: boolean): Promise<string | undefined> {
  if (hasAgentAccessToken()) return forceRefresh ? refreshAiAccessTokenOptional() : getAiAccessTokenOptional();
  if (forceRefresh && tokenStorage.getRefreshToken()) return (await refreshTokenViaAuthProxy())?.access_token;
  return tokenStorage.getIdToken() ?? tokenStorage.getAccessToken();
}

export const cloudAuthorization = (token: string | undefined): Record<string, string> =>
  token ? { "X-Cloud-Authorization": `Bearer ${token}` } : {};
