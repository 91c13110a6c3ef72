import type { AiTokenBundle } from "#shared/cloud-protocol.ts";
import { sessionKey, signOutSteps, tokenStorage } from "#src/utils/session/index.ts";

/** What this window knows of the session with the AI services. Each fact holds only in its session. */
type AiAccess = {
  session: string;
  token?: { text: string; expiresAt: number };
  /** Its refresh token was refused for good. */
  isDead?: true;
  /** The account's own refresh handed out no tokens for the AI services. */
  isUnavailable?: true;
};

const AHEAD_MS = 60_000;
let known: AiAccess | undefined;

export function aiAccess(): AiAccess {
  const session = sessionKey();
  return known?.session === session ? known : (known = { session });
}

export function usableAiToken(): string | undefined {
  const { token } = aiAccess();
  return token && token.expiresAt - Date.now() > AHEAD_MS ? token.text : undefined;
}

export function setAiBundle({ access_token, expires_in, refresh_token }: AiTokenBundle): void {
  known = { session: sessionKey(), token: { text: access_token, expiresAt: Date.now() + expires_in * 1000 } };
  if (refresh_token) tokenStorage.setAiRefreshToken(refresh_token);
}

/** With a token given, one that has taken its place meanwhile stays. */
export function forgetAiToken(refused?: string): void {
  const known = aiAccess();
  if (refused === undefined || known.token?.text === refused) delete known.token;
}

export function markAiSessionDead(): void {
  known = { session: sessionKey(), isDead: true };
  tokenStorage.setAiRefreshToken("");
}

/** Ends the session on this computer. */
export function clearAllAuthState(): void {
  known = undefined;
  tokenStorage.clear();
}
signOutSteps.fill("clearAuthState", clearAllAuthState);
