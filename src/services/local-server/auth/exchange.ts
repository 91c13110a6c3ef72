import { snMatches } from "#shared/device-serial.ts";
import { isRecord, optional, record, text, whole, type ReadBy } from "#shared/readers.ts";
import { withinTime } from "#shared/within-time.ts";
import { AuthProxyError, credentialFor, identityKeyOf } from "#src/services/account/index.ts";
import { localHttp, type LocalHttpResult } from "#src/utils/http/local-http/index.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError, sessionKey, standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { dataOf } from "../answer.ts";
import { clientDeviceMetadata } from "../client-metadata.ts";
import { cloudAuthorization, getCloudForwardAuthToken } from "./cloud-forward-token.ts";
import { type ClientAddress, routed } from "../device-address.ts";
import { gaveToken, keepPresence, keepToken } from "./device-tokens.ts";
import {
  CloudForwardAuthError,
  CloudUnreachableError,
  DeviceUnboundError,
  LocalServerError,
  LocalTransportError,
  OtherDeviceError,
} from "../errors.ts";
import { getAppInstanceId } from "../planner-grants/app-instance.ts";
import { LONGEST_TOKEN } from "../planner-grants/claims.ts";
import { fetchIdentity } from "../probes.ts";
import { readRevokeRecord, type RevokeRecord } from "../planner-grants/records.ts";
import { keepPlannerGrant, relinquishPlannerGrant, replayPlannerGrantRevokes } from "../planner-grants/revoke.ts";

const PATH = "/api/v1/auth/exchange";
const TIMEOUT_MS = 15_000;
/** The device knows the account, but it isn't one of its owner's. */
export const ACCESS_DENIED = 10_041;

export type ExchangeOptions = {
  expectedAccountId?: string;
  isCurrent?: () => boolean;
  /** Stores the token only while the caller's own scope stands. */
  credentialCommit?: (write: () => void) => boolean;
  /** Proves that the account may use the device and keeps no token. */
  presenceOnly?: boolean;
  timeoutMs?: number | undefined;
};

const issuedCredential = record({
  access_token: text(LONGEST_TOKEN),
  expires_at: whole,
  iam_user_id: optional(text(768)),
});

export type ExchangeCredential = { accessToken: string; expiresAt: number; iamUserId: string | undefined };

/** Undefined unless the answer holds a token that is still good. */
export function parseRequiredExchangeCredential(value: unknown, nowMs = Date.now()): ExchangeCredential | undefined {
  const read = issuedCredential(value);
  if (!read?.access_token || read.expires_at <= Math.floor(nowMs / 1000)) return undefined;
  return { accessToken: read.access_token, expiresAt: read.expires_at, iamUserId: read.iam_user_id || undefined };
}

/** Trades the account's cloud token for one of this device. */
export async function exchangeToken(client: ClientAddress, options: ExchangeOptions = {}): Promise<void> {
  const { isOver, check: requireCurrent } = standingNow(() => options.isCurrent?.() !== false);
  requireCurrent();
  await requireSameDevice(client);
  requireCurrent();
  const { answer, clockAhead } = await askWithFreshToken(client, options, requireCurrent);
  const credential = parseRequiredExchangeCredential(answer, Date.now() + clockAhead * 1000);
  const got = credential && { ...credential, expiresAt: credential.expiresAt - clockAhead };
  const grant = grantIn(answer, client);

  const isTheirs = !options.expectedAccountId || !got?.iamUserId || got.iamUserId === options.expectedAccountId;
  const keep = () => {
    if (!got) return;
    if (options.presenceOnly) keepPresence(client.deviceSn);
    else keepToken(client.deviceSn, got.accessToken, got.expiresAt);
  };
  const isKept = got !== undefined && isTheirs && !isOver() && (options.credentialCommit ?? commit)(keep);
  if (isKept) {
    if (grant) rememberGrant(grant, got.expiresAt);
    return;
  }
  if (grant) await relinquishPlannerGrant(grant);
  if (!got)
    throw new LocalTransportError("invalid token exchange response", "invalid_response", "response_body", 0, false);
  throw new SessionBoundaryError();
}

/**
 * A token that has ended, or that is refused, may also mean that the address belongs to another device by now. That one
 * could use what it gets at the right one, and the page would go on there as if nothing had happened.
 */
async function requireSameDevice(client: ClientAddress): Promise<void> {
  // Whoever connects for the first time has just asked.
  if (!gaveToken(client.deviceSn)) return;
  const { sn } = await fetchIdentity(client).catch((error: unknown) => {
    if (error instanceof OtherDeviceError || (!client.managed && identityKeyOf(client.deviceSn))) throw error;
    return { sn: "" };
  });
  if (sn && !snMatches(sn, client.deviceSn)) throw new OtherDeviceError(sn);
}

const exchanges = new OneForAll<void>();

/** One exchange for all clients that reach the device at the same address. Each caller waits as long as it likes. */
export function coalescedExchange(client: ClientAddress, timeoutMs = TIMEOUT_MS): Promise<void> {
  const key = JSON.stringify([client.deviceSn, client.baseUrl, client.managed, sessionKey()]);
  const exchange = exchanges.run(key, () => exchangeToken(client));
  const late = () => new LocalTransportError(`timeout ${timeoutMs}ms`, "timeout", "connect", timeoutMs, false);
  return withinTime(timeoutMs, exchange, late);
}

const commit = (write: () => void) => {
  write();
  return true;
};

const cloudToken = (isFresh: boolean) =>
  getCloudForwardAuthToken(isFresh, "vorn").catch((cause: unknown) => {
    if (cause instanceof SessionBoundaryError || cause instanceof AuthProxyError) throw cause;
    throw new CloudUnreachableError(String(cause), { cause });
  });

/** A cloud token can end before its time. One fresh one is tried before the user hears of it. */
async function askWithFreshToken(client: ClientAddress, options: ExchangeOptions, requireCurrent: () => void) {
  const token = await cloudToken(false);
  try {
    requireCurrent();
    return await ask(client, options, token);
  } catch (error) {
    if (!(error instanceof CloudForwardAuthError) || !tokenStorage.getRefreshToken()) throw error;
    const fresh = await cloudToken(true);
    requireCurrent();
    if (fresh === token) throw error;
    return ask(client, options, fresh);
  }
}

async function ask(client: ClientAddress, options: ExchangeOptions, token: string | undefined) {
  const presence_only = options.presenceOnly ?? false;
  const result = await localHttp({
    ...routed(client, PATH),
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      ...cloudAuthorization(await credentialFor(client.deviceSn, token)),
    },
    body: JSON.stringify({ ...clientDeviceMetadata(), app_instance_id: getAppInstanceId(), presence_only }),
    timeoutMs: options.timeoutMs ?? TIMEOUT_MS,
    maxBytes: 65_536,
  });
  try {
    // What the caller wants to do hasn't begun yet, however far this got.
    const answer = dataOf(result.ok ? result : { ...result, requestMayHaveReachedServer: false });
    return { answer, clockAhead: clockAheadOf(result) };
  } catch (error) {
    const isUnbound =
      error instanceof LocalServerError &&
      error.code === ACCESS_DENIED &&
      isRecord(error.data) &&
      error.data["reason"] === "device_unbound";
    throw isUnbound ? new DeviceUnboundError(client.deviceSn) : error;
  }
}

/**
 * Seconds by which the device's clock runs ahead of this computer's: one of the two may be hours off, and the token's
 * end is told by the device's. A browser doesn't show the header; the cloud's clock stands for the device's there.
 */
function clockAheadOf(result: LocalHttpResult): number {
  const there = Date.parse((result.ok && result.headers["date"]) || "");
  return Number.isNaN(there) ? cloudClockAhead() : Math.round((there - Date.now()) / 1000);
}

const issuedGrant = record({
  planner_grant: record({ grant_id: text(64), revoke_secret: text(128), auth_generation: optional(whole) }),
});

function grantIn(answer: unknown, { baseUrl, deviceSn }: ClientAddress): RevokeRecord | undefined {
  const issued: ReadBy<typeof issuedGrant> | undefined = issuedGrant(answer);
  return (
    issued &&
    readRevokeRecord({
      deviceUrl: baseUrl,
      deviceSn,
      grantId: issued.planner_grant.grant_id,
      revokeSecret: issued.planner_grant.revoke_secret,
      authGeneration: issued.planner_grant.auth_generation,
      createdAt: Date.now(),
    })
  );
}

/** The token is good either way; a grant that can't be noted down ends with it. */
function rememberGrant(grant: RevokeRecord, expiresAt: number): void {
  const life = expiresAt * 1000 - grant.createdAt;
  keepPlannerGrant(grant, grant.createdAt - 2 * life)
    .then(() => replayPlannerGrantRevokes(grant.deviceUrl, grant.deviceSn))
    .catch((error: unknown) => console.warn("[device] a grant couldn't be noted down:", error));
}
