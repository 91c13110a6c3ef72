import { BoundedMap } from "#shared/bounded-map.ts";
import { snKey, snMatches } from "#shared/device-serial.ts";
import { forgetIdentities } from "#src/services/account/index.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { Listeners } from "#shared/listeners.ts";
import { sessionKey, signOutSteps, tokenStorage } from "#src/utils/session/index.ts";
import { getAppInstanceId } from "../planner-grants/app-instance.ts";
import { parsePlannerGrantClaims } from "../planner-grants/claims.ts";

/** A token that ends sooner is replaced before its next use. */
const REFRESH_AHEAD_S = 60;
/** How long a device's word that the account may use it is taken without asking again. */
const PRESENCE_MS = 60_000;

type KeptToken = { token: string; expiresAt: number; keptAt: number; sessionEpoch: string };

// One device hands out one token for all clients in this page. Both hold only in the session in which they were got.
const tokens = new BoundedMap<string, KeptToken>(64);
/** Who gave one before, whether it still holds or not. */
const givers = new BoundedMap<string, true>(64);
const presences = new BoundedMap<string, { account: string; provenAt: number }>(64);

const nowInSeconds = () => Math.floor(Date.now() / 1000);

const livesLongEnough = (expiresAt: number): boolean => expiresAt - nowInSeconds() > REFRESH_AHEAD_S;

/** By a clock that was set back, a token would live for hours after the device has ended it. */
const isFromFuture = (keptAt: number): boolean => keptAt - nowInSeconds() > REFRESH_AHEAD_S;

export function usableToken(deviceSn: string): string | undefined {
  const kept = tokens.get(snKey(deviceSn));
  if (kept?.sessionEpoch !== sessionKey() || isFromFuture(kept.keptAt)) return undefined;
  return livesLongEnough(kept.expiresAt) ? kept.token : undefined;
}

export const gaveToken = (deviceSn: string): boolean => givers.get(snKey(deviceSn)) ?? false;

/** Hear of each new token: addresses with the one before don't open any more. */
export const deviceTokenRenewed = new Listeners<[deviceSn: string]>();

export function keepToken(deviceSn: string, token: string, expiresAt: number): void {
  givers.set(snKey(deviceSn), true);
  tokens.set(snKey(deviceSn), { token, expiresAt, keptAt: nowInSeconds(), sessionEpoch: sessionKey() });
  deviceTokenRenewed.tell(deviceSn);
}

/** Takes a token that another window got, if it was made for this device and this installation. */
export function primeLocalServerAuthToken(deviceSn: string, token: string): boolean {
  const claims = parsePlannerGrantClaims(token);
  const isOurs = claims && snMatches(claims.deviceSn, deviceSn) && claims.appInstanceId === getAppInstanceId();
  if (!isOurs || !claims.expiresAt || !livesLongEnough(claims.expiresAt)) return false;
  keepToken(deviceSn, token, claims.expiresAt);
  return true;
}

/** With a token given, one that has taken its place meanwhile stays. */
export function dropToken(deviceSn: string, refused?: string): void {
  const key = snKey(deviceSn);
  if (refused === undefined || tokens.get(key)?.token === refused) tokens.delete(key);
}

const accountNow = () => `${sessionKey()} ${tokenStorage.getUserSub()?.trim() ?? ""}`;

export function isPresenceProven(deviceSn: string): boolean {
  const presence = presences.get(snKey(deviceSn));
  return presence !== undefined && presence.account === accountNow() && isRecent(presence.provenAt, PRESENCE_MS);
}

export function keepPresence(deviceSn: string): void {
  presences.set(snKey(deviceSn), { account: accountNow(), provenAt: Date.now() });
}

/** Of one device, or of all. */
export function clearLocalServerTokens(deviceSn?: string): void {
  for (const kept of [tokens, givers, presences]) {
    if (deviceSn === undefined) kept.clear();
    else kept.delete(snKey(deviceSn));
  }
}
signOutSteps.fill("clearDeviceTokens", () => {
  clearLocalServerTokens();
  forgetIdentities();
});
