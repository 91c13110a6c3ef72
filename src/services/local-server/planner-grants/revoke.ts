import { snMatches } from "#shared/device-serial.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { desktop } from "#src/utils/desktop.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";
import { signOutSteps } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { inTurnAmongWindows } from "#src/utils/window-locks.ts";
import { failureIn } from "../answer.ts";
import { joinedUrl } from "../device-address.ts";
import {
  isTooMany,
  isValidDeviceUrl,
  mergeRecord,
  readRecords,
  readRevokeRecord,
  type RevokeRecord,
  withoutVersionsOf,
  writeRecords,
} from "./records.ts";

const REVOKE_TIMEOUT_MS = 10_000;
const AT_ONCE = 4;
const MOST_ACTIVE = 32;

/** Where a reset of the application finds what must survive it. */
export const PLANNER_GRANT_REVOKE_OUTBOX_KEY = STORAGE_KEYS.plannerGrantRevokes;

/** The grants that are still to be revoked, to be written back after the page's storage was wiped. */
export const serializePlannerGrantRevokeOutboxForReset = (): string | undefined =>
  storage.getString(PLANNER_GRANT_REVOKE_OUTBOX_KEY) ?? undefined;

/**
 * Remembers a grant that this page uses from now on. Every page load brings a new one, and pages don't say when they
 * go: what has ended on the same device, or lies behind many newer grants, is given back.
 */
export async function keepPlannerGrant(grant: RevokeRecord, endedBefore: number): Promise<void> {
  const withGrant = () => mergeRecord(readRecords("plannerGrants", Date.now()), grant);
  const worn = withGrant()
    .toSorted((a, b) => b.createdAt - a.createdAt)
    .filter(
      ({ deviceSn, createdAt }, at) =>
        at >= MOST_ACTIVE || (createdAt < endedBefore && snMatches(deviceSn, grant.deviceSn)),
    );
  if (worn.length) await queueForRevocation(worn);
  // Read again: another device may have given a grant meanwhile.
  writeRecords("plannerGrants", withoutVersionsOf(withGrant(), worn));
}

export async function queuePlannerGrantRevoke(grant: RevokeRecord): Promise<void> {
  const valid = readRevokeRecord(grant);
  if (!valid) throw new Error("INVALID_PLANNER_GRANT_RECORD");
  await queueForRevocation([valid]);
  writeRecords("plannerGrants", withoutVersionsOf(readRecords("plannerGrants", Date.now()), [valid]));
}

async function queueForRevocation(grants: RevokeRecord[]): Promise<void> {
  const merged = () => grants.reduce(mergeRecord, readRecords("plannerGrantRevokes", Date.now()));
  let outbox = merged();
  if (isTooMany(outbox)) {
    await replayPlannerGrantRevokes();
    outbox = merged();
  }
  if (isTooMany(outbox)) throw new Error("PLANNER_GRANT_OUTBOX_FULL");
  writeRecords("plannerGrantRevokes", outbox);
}

/** Gives up a grant that nobody will use. Fails only when it can neither be kept for later nor revoked now. */
export async function relinquishPlannerGrant(grant: RevokeRecord): Promise<void> {
  try {
    await queuePlannerGrantRevoke(grant);
  } catch {
    if (!(await sendRevoke(grant))) throw new Error("PLANNER_GRANT_CLEANUP_FAILED");
    return;
  }
  replayPlannerGrantRevokes(grant.deviceUrl, grant.deviceSn).catch(() => {});
}

/** Revokes everything that the ending session holds. */
export async function revokeAllPlannerGrantsForSession(): Promise<void> {
  const active = readRecords("plannerGrants", Date.now());
  await queueForRevocation(active);
  // One that has come meanwhile isn't queued yet, and mustn't be forgotten.
  writeRecords("plannerGrants", withoutVersionsOf(readRecords("plannerGrants", Date.now()), active));
  await replayPlannerGrantRevokes();
}
signOutSteps.fill("revokePlannerGrants", revokeAllPlannerGrantsForSession);

export async function revokePlannerGrantsForDevice(deviceSn: string, reachableDeviceUrl?: string): Promise<void> {
  const sn = deviceSn.trim();
  if (!sn || sn.length > 128) return;
  const active = readRecords("plannerGrants", Date.now());
  const ofDevice = active.filter((record) => snMatches(record.deviceSn, sn));
  if (ofDevice.length) {
    await queueForRevocation(ofDevice);
    writeRecords("plannerGrants", withoutVersionsOf(readRecords("plannerGrants", Date.now()), ofDevice));
  }
  await replayPlannerGrantRevokes(isValidDeviceUrl(reachableDeviceUrl) ? reachableDeviceUrl : undefined, sn);
}

/** The device has dropped its owner, and all that it had given out with him. */
export function forgetPlannerGrantsForDevice(deviceSn: string): void {
  for (const name of ["plannerGrants", "plannerGrantRevokes"] as const) {
    const kept = readRecords(name, Date.now()).filter((record) => !snMatches(record.deviceSn, deviceSn));
    writeRecords(name, kept);
  }
}

type ReplayScope = { deviceUrl?: string | undefined; deviceSn?: string | undefined };

const waiting = new Map<string, ReplayScope>();
let flight: Promise<void> | undefined;

/** Sends what is still to be revoked: for one device, for one address, or everything. */
export function replayPlannerGrantRevokes(deviceUrl?: string, deviceSn?: string): Promise<void> {
  waiting.set(JSON.stringify([deviceUrl, deviceSn]), { deviceUrl, deviceSn });
  flight ??= inTurn(drain);
  return flight;
}

/** Windows share what is to be revoked. One after the other, none writes down again what another has done. */
const inTurn = (work: () => Promise<void>) => inTurnAmongWindows("morvane-planner-grant-revokes", work);

async function drain(): Promise<void> {
  const failures: unknown[] = [];
  for (const [key, scope] of waiting) {
    waiting.delete(key);
    await replayScope(scope).catch((error: unknown) => failures.push(error));
  }
  // Whoever asks from now on needs a flight of its own.
  flight = undefined;
  if (failures.length) throw failures[0];
}

async function replayScope({ deviceUrl, deviceSn }: ReplayScope): Promise<void> {
  const wanted = readRecords("plannerGrantRevokes", Date.now()).filter((record) =>
    deviceSn ? snMatches(record.deviceSn, deviceSn) : !deviceUrl || record.deviceUrl === deviceUrl,
  );
  const revoked: RevokeRecord[] = [];
  await severalAtOnce(wanted, AT_ONCE, async (record) => {
    if (await sendRevoke(record, deviceUrl)) revoked.push(record);
  });
  // Read again: others may have been added meanwhile.
  writeRecords("plannerGrantRevokes", withoutVersionsOf(readRecords("plannerGrantRevokes", Date.now()), revoked));
}

async function sendRevoke({ deviceSn, deviceUrl, grantId, revokeSecret }: RevokeRecord, current?: string) {
  const address = current ?? (await currentAddress(deviceSn, deviceUrl));
  if (!isValidDeviceUrl(address)) return false;
  const result = await localHttp({
    url: joinedUrl(address, "/api/v1/planner/grants/revoke"),
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ grant_id: grantId, revoke_secret: revokeSecret }),
    timeoutMs: REVOKE_TIMEOUT_MS,
    maxBytes: 8192,
  }).catch(() => undefined);
  // Whoever has only taken note of it hasn't done it yet.
  return result?.ok === true && result.status === 200 && !failureIn(result);
}

/** A tunnel ends at a port of this computer, which may lead to anything by now. The secret goes to the device only. */
async function currentAddress(deviceSn: string, deviceUrl: string): Promise<string | undefined> {
  if (!["127.0.0.1", "localhost", "[::1]"].includes(new URL(deviceUrl).hostname)) return deviceUrl;
  const route = await desktop()
    ?.deviceConnections?.currentRoute?.(deviceSn)
    .catch(() => undefined);
  return route?.baseUrl;
}
