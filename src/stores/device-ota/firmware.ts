import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { isRecord } from "#shared/readers.ts";
import {
  checkFirmware,
  downloadFirmware,
  type FirmwareOffer,
  isAcceptedDeviceOtaUpgrade,
  isNewerFirmware,
  upgradeFirmware,
} from "#src/services/device-ota/firmware-offer.ts";
import {
  type FirmwareStatus,
  firmwareStatus,
  isFirmwareOtaRuntime,
  isInstalling,
} from "#src/services/device-ota/firmware-status.ts";
import { classifyDevicePackageMutationError, isOtaMissing } from "#src/services/device-ota/ota-request.ts";
import { createDeviceSyncApi } from "#src/services/local-server/domains/device-sync.ts";
import {
  captureDeviceSessionScope,
  isMissingRouteError,
  type LocalServerClient,
} from "#src/services/local-server/index.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { pause } from "#src/utils/pause.ts";
import { again } from "#src/services/page/again.ts";
import { useConnectionStore } from "../connection/index.ts";
import { isFirmwareBusy, readStatus, takeStatus } from "./statuses.ts";
import { useDeviceOtaStore } from "./store.ts";
import { followUpgrade } from "./upgrade-watch.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { isRecent } from "#src/utils/is-recent.ts";

const FRESH_MS = 30 * 60_000;
const AGAIN_MS = 4 * 60 * 60_000;
const RECONNECT_MS = 2000;
const READ_BACK_MS = 750;

/** A look that began over a connection that has ended since may wait for long; nobody else waits with it. */
const checks = new OneForAll<void, LocalServerClient>();
const lastAsked = new Map<string, LocalServerClient>();
const snOf = (client: LocalServerClient) => canonicalSn(client.deviceSn) ?? "";
const isConnectedTo = (client: LocalServerClient) => useConnectionStore.getState().result?.client === client;

/** Looks for newer firmware. Several who ask at once share one look; what is known a moment later counts for all. */
export function refreshFirmware(client: LocalServerClient, { force = true } = {}): Promise<void> {
  const sn = snOf(client);
  const { checkedAt = 0 } = useDeviceOtaStore.getState().bySn[sn] ?? {};
  if (!force && isRecent(checkedAt, FRESH_MS)) return Promise.resolve();
  return checks.run(client, async () => {
    lastAsked.set(sn, client);
    const session = captureDeviceSessionScope();
    const isOver = () => (session && !session.isCurrent()) || lastAsked.get(sn) !== client;
    const { change } = useDeviceOtaStore.getState();
    const take = (found: FirmwareOffer | undefined, checkState?: "error") => {
      const { currentVersion } = useDeviceOtaStore.getState().bySn[sn] ?? {};
      const latest = isNewerFirmware(found, currentVersion) ? found : undefined;
      change(sn, { latest, checkState: latest ? "update_available" : (checkState ?? "latest"), checkedAt: Date.now() });
    };
    const [, found] = await Promise.allSettled([readStatus(client), checkFirmware(client)]);
    if (isOver()) return;
    if (found.status === "fulfilled") return take(found.value);
    if (isOtaMissing(found.reason)) return change(sn, { checkState: undefined, checkedAt: Date.now() });
    console.warn("[device-ota-refresh] check failed", found.reason);
    // The makers can't be asked; what the device has heard of them before still holds.
    const known = await checkFirmware(client, "cached").catch(() => undefined);
    if (!isOver()) take(known ?? useDeviceOtaStore.getState().bySn[sn]?.latest, "error");
  });
}

/** "unclear": the device's own word will tell. */
export type Ordered = "begun" | "unclear";

/** Lets the device load what is offered. */
export async function orderDownload(client: LocalServerClient, { id }: FirmwareOffer): Promise<Ordered> {
  try {
    await downloadFirmware(client, id);
  } catch (error) {
    const kind = classifyDevicePackageMutationError(error);
    // It loads already.
    if (kind !== "uncertain" && kind !== "busy") throw error;
    for (let attempt = 0; attempt < 3; attempt++) {
      if (attempt > 0) await pause(READ_BACK_MS);
      const now = await readStatus(client);
      // It may be busy with a model or component.
      if (now && isFirmwareOtaRuntime(now) && (now.busy || now.state === "downloaded")) return "begun";
    }
    if (kind === "busy") throw error;
    return "unclear";
  }
  await readStatus(client);
  return "begun";
}

/** Lets the device install what it has loaded. It is asked once; from then on its own word counts, also after a reload. */
export async function orderUpgrade(client: LocalServerClient, { id, version }: FirmwareOffer): Promise<void> {
  const sn = snOf(client);
  const { setUpgrade, change, bySn, upgradesBySn } = useDeviceOtaStore.getState();
  if (upgradesBySn[sn]) return;
  change(sn, { outcome: undefined, refusal: undefined });
  setUpgrade(sn, {
    updatedAt: Date.now(),
    target: version,
    from: bySn[sn]?.currentVersion,
    stateBefore: bySn[sn]?.status?.state,
    sawInstalling: false,
    isSilent: false,
  });
  try {
    if (!isAcceptedDeviceOtaUpgrade(await upgradeFirmware(client, id)))
      console.warn("[device-ota-upgrade] the device hasn't said clearly that it installs");
  } catch (error) {
    if (classifyDevicePackageMutationError(error) !== "uncertain") {
      setUpgrade(sn, undefined);
      throw error;
    }
    console.warn("[device-ota-upgrade] the device's answer is lost:", error);
  }
  followUpgrade(sn, client);
}

/**
 * Follows what the connected device tells of itself, from where the last word was heard. The signal ends it: a device keeps
 * such a line open for as long as somebody holds it.
 */
async function hear(client: LocalServerClient, signal: AbortSignal): Promise<void> {
  const sn = snOf(client);
  const sync = createDeviceSyncApi(client);
  let cursor: number | undefined;
  while (!signal.aborted && isConnectedTo(client)) {
    try {
      const newest = await sync.getCursor().catch((error: unknown) => {
        if (cursor === undefined) console.warn("[device-ota-events] snapshot failed", error);
        return undefined;
      });
      // After a restart a device may count anew, and nothing that it tells then would seem to be news.
      if (cursor === undefined || (newest !== undefined && newest < cursor)) {
        cursor = newest;
        await readStatus(client);
      }
      // A device that doesn't say how far it is tells everything that it still knows.
      await sync.follow(cursor ?? 0, {
        signal,
        onEvent: (_, data) => {
          // A sign of life brings nothing with it.
          const { seq, type, payload } = isRecord(data) ? data : {};
          if (typeof seq === "number" && seq > 0) {
            // After a cut line the device may tell the last ones again.
            if (seq <= (cursor ?? 0)) return;
            cursor = seq;
          }
          if (type === "ota.status" && isConnectedTo(client)) hearStatus(client, sn, payload);
        },
      });
    } catch (error) {
      if (signal.aborted || isMissingRouteError(error)) return;
      if ((error as { httpStatus?: unknown }).httpStatus === 410) cursor = undefined;
    }
    await pause(RECONNECT_MS);
  }
}

function hearStatus(client: LocalServerClient, sn: string, payload: unknown): void {
  const status = firmwareStatus(payload);
  if (!status) return;
  const wasBusy = isFirmwareBusy(sn);
  const { status: before } = useDeviceOtaStore.getState().bySn[sn] ?? {};
  const goesOn = before?.state === status.state && before.componentId === status.componentId;
  takeStatus(sn, { ...(goesOn && (before as FirmwareStatus)), ...status });
  if (isInstalling(status)) followUpgrade(sn, client);
  else if (status.state === "update_available" && !wasBusy && isNews(sn, status)) void refreshFirmware(client);
}

/** What each device has offered last. */
const offered = new Map<string, string>();

/** A look makes the device tell of its offer again: that must not lead to the next look. */
function isNews(sn: string, { firmwareId, targetVersion }: FirmwareStatus): boolean {
  const offer = `${firmwareId} ${targetVersion}`;
  const { checkedAt = 0 } = useDeviceOtaStore.getState().bySn[sn] ?? {};
  const isOther = offered.get(sn) !== offer;
  offered.set(sn, offer);
  return isOther || !isRecent(checkedAt, FRESH_MS);
}

/** Keeps the page informed of the firmware of the device that it works with. */
export function startFirmware(): () => void {
  for (const sn of Object.keys(useDeviceOtaStore.getState().upgradesBySn)) followUpgrade(sn);
  let line = new AbortController();
  const begin = () => {
    const client = useConnectionStore.getState().result?.client;
    if (!client) return;
    void refreshFirmware(client, { force: false });
    line = new AbortController();
    void hear(client, line.signal);
    const sn = snOf(client);
    if (useDeviceOtaStore.getState().upgradesBySn[sn]) followUpgrade(sn, client);
  };
  const look = () => {
    const { phase, result } = useConnectionStore.getState();
    if (phase === "connected" && result && !document.hidden) void refreshFirmware(result.client, { force: false });
  };
  const rest = again(AGAIN_MS, look);
  const unhear = onFocus(look);
  const unfollow = useConnectionStore.subscribe(({ result }, before) => {
    if (result?.client === before.result?.client) return;
    line.abort();
    if (result && snMatches(result.deviceSn, result.client.deviceSn)) begin();
  });
  begin();
  return () => {
    rest();
    unhear();
    unfollow();
    line.abort();
  };
}
