import { snMatches } from "#shared/device-serial.ts";
import type { StoreAppInstallAttempt } from "#src/services/local-server/domains/installed-apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import {
  assertStoreDispatchAcknowledged,
  installStoreAsset,
  isStoreDispatchEnvelope,
  isStoreInvalidStateError,
  STORE_QAPP_KIND,
  type StoreDispatchEnvelope,
  storeQappUpdateRequestVerdict,
  updateStoreAsset,
} from "./orders.ts";
import {
  type DeviceLists,
  type InstallResult,
  type UpdateResult,
  type WatchSettings,
  watchStoreQappInstall,
  watchStoreQappUpdate,
} from "./watch.ts";

type RunInput = WatchSettings & {
  client: DeviceLists & Pick<LocalServerClient, "deviceSn" | "runStoreDispatch">;
  assetId: string;
  /** The device's processor. */
  arch: string;
  onProgress?: (attempt: StoreAppInstallAttempt) => void;
  /** False once the page works for another account or device: nothing more is begun then. */
  isCurrent?: () => boolean;
};

const requireCurrent = ({ isCurrent }: RunInput) => {
  if (isCurrent?.() === false) throw new SessionBoundaryError();
};

/** Hands the order to the device for which the cloud has signed it, and to no other. */
async function forward(input: RunInput, envelope: StoreDispatchEnvelope, progress: boolean): Promise<void> {
  const { client } = input;
  const { device_sn: sn } = envelope.target;
  if (typeof sn === "string" && sn && !snMatches(sn, client.deviceSn)) throw new SessionBoundaryError();
  try {
    const answer = await client.runStoreDispatch(envelope);
    requireCurrent(input);
    assertStoreDispatchAcknowledged(envelope, answer);
  } catch (error) {
    // The answer may be lost, and the device at work: it tells of the attempt itself.
    if (!progress || !isUnclear(error)) throw error;
    const attempts = await client.listStoreQappInstalls().catch(() => []);
    if (!attempts.some(({ attempt_id }) => attempt_id === envelope.attempt_id)) throw error;
  }
}

const isFor = (envelope: unknown, method: string, assetId: string): envelope is StoreDispatchEnvelope =>
  isStoreDispatchEnvelope(envelope) &&
  envelope.method === method &&
  envelope.asset.kind === STORE_QAPP_KIND &&
  envelope.asset.id === assetId;

/** The cloud signs the order, the device carries it out, and this follows it to its end. */
export async function installStoreQapp(input: RunInput & { progress: boolean }): Promise<InstallResult> {
  const { client, assetId, arch, progress, patience } = input;
  let envelope: unknown;
  try {
    envelope = await installStoreAsset(assetId, { device_sn: client.deviceSn, target: { arch } });
  } catch (error) {
    if (!isStoreInvalidStateError(error)) throw error;
    // Somebody else has begun it, here or elsewhere.
    requireCurrent(input);
    return progress || patience ? watchStoreQappInstall(input) : { status: "pending" };
  }
  requireCurrent(input);
  if (!isFor(envelope, "store.qapp.install", assetId))
    throw new Error("store qapp install did not return a matching dispatch envelope");
  await forward(input, envelope, progress);
  return watchStoreQappInstall({ ...input, attemptId: envelope.attempt_id });
}

type UpdateInput = RunInput & {
  toReleaseId: string;
  toVersion: string;
  fromReleaseId: string;
  /** The user has agreed that his own changes of the app go. */
  confirmCustomized: boolean;
};

export async function updateStoreQapp(input: UpdateInput): Promise<UpdateResult> {
  const { client, assetId, arch, toReleaseId, toVersion, fromReleaseId, confirmCustomized } = input;
  const target = {
    arch,
    accepted_release_id: toReleaseId,
    from_release_id: fromReleaseId,
    ...(toVersion && { accepted_release_version: toVersion }),
    ...(confirmCustomized && { confirm_customized: true }),
  };
  let envelope: unknown;
  try {
    envelope = await updateStoreAsset(assetId, { device_sn: client.deviceSn, target });
  } catch (error) {
    const verdict = storeQappUpdateRequestVerdict(error);
    if (!verdict) throw error;
    requireCurrent(input);
    return verdict === "conflict" ? watchStoreQappUpdate(input) : { status: "failed", reason: verdict };
  }
  requireCurrent(input);
  if (!isFor(envelope, "store.qapp.update", assetId)) return { status: "failed", reason: "invalid_dispatch" };
  await forward(input, envelope, true);
  return watchStoreQappUpdate({ ...input, attemptId: envelope.attempt_id });
}
