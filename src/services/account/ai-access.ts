import type { AiTokenBundle } from "#shared/cloud-protocol.ts";
import { getSessionEpoch, signOutSteps, tokenStorage, type SessionEpoch } from "#src/utils/session/index.ts";

/** What this window knows of the session with the AI services. Each fact holds only in its epoch. */
type AiAccess = {
  epoch: SessionEpoch;
  token?: { text: string; expiresAt: number };
  /** Its refresh token was refused for good. */
  isDead?: true;
  /** The account's own refresh handed out no tokens for the AI services. */
  isUnavailable?: true;
};

const AHEAD_MS = 60_000;
let known: AiAccess | undefined;

export function aiAccess(): AiAccess {
  const epoch = getSessionEpoch();
  return known?.epoch === epoch ? known : (known = { epoch });
}

export function usableAiToken(): string | undefined {
  const { token } = aiAccess();
  return token && token.expiresAt - Date.now() > AHEAD_MS ? token.text : undefined;
}

export function setAiBundle({ access_token, expires_in, refresh_token }: AiTokenBundle): void {
  known = { epoch: getSessionEpoch(), token: { text: access_token, expiresAt: Date.now() + expires_in * 1000 } };
  if (refresh_token) tokenStorage.setAiRefreshToken(refresh_token);
}

export function forgetAiToken(): void {
  delete aiAccess().token;
}

export function markAiSessionDead(): void {
  known = { epoch: getSessionEpoch(), isDead: true };
  tokenStorage.setAiRefreshToken("");
}

/** Ends the session on this computer. */
export function clearAllAuthState(): void {
  known = undefined;
  tokenStorage.clear();
}
signOutSteps.fill("clearAuthState", clearAllAuthState);
