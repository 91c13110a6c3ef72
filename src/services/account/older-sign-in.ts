import { filledText, finite, or, record, text, type ReadBy } from "#shared/readers.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { setAiBundle } from "./ai-access.ts";
import { request } from "./cloud-request.ts";
import { badAnswer } from "./auth-proxy-error.ts";

/** Calls of the account service before the gateway. Its addresses sign nothing and know no challenges. */
const tokens = record({
  access_token: filledText(),
  refresh_token: or(text(), ""),
  id_token: or(text(), ""),
  expires_in: finite,
  scope: or(text(), ""),
});
const secret = record({ secret: filledText() });

/** Used by the registration only. */
export async function loginWithPassword(username: string, password: string): Promise<void> {
  await signIn("/agent/v1/api/auth/login", { username, password, scope: "openid profile email" });
}

export async function getEncryptSecret(email: string): Promise<string> {
  const path = `/agent/v1/api/auth/encrypt-key?email=${encodeURIComponent(email)}`;
  const answer = await request(path, { skipAuth: true });
  const found = secret(answer["result"]) ?? secret(answer.data);
  if (!found) throw new Error("encrypt-key response missing secret field");
  return found.secret;
}

/** For development builds against a cloud that allows it. */
export async function devLogin(email: string, name = "Dev User"): Promise<void> {
  const { access_token, refresh_token, expires_in, scope } = await signIn("/agent/v1/api/auth/dev-login", {
    email,
    name,
  });
  setAiBundle({
    access_token,
    token_type: "Bearer",
    expires_in,
    refresh_token,
    refresh_token_expires_in: expires_in,
    scope,
  });
}

async function signIn(path: string, body: Record<string, string>): Promise<ReadBy<typeof tokens>> {
  const { check } = standingNow();
  const answer = await request(path, { method: "POST", body, skipAuth: true });
  check();
  const found = tokens(answer) ?? tokens(answer.data);
  if (!found) throw badAnswer("TOKENS_MISSING", "The answer holds no usable tokens");
  const { access_token, refresh_token, id_token, expires_in } = found;
  tokenStorage.setTokens(access_token, refresh_token, id_token, expires_in, { resetUserMetadata: true });
  return found;
}
