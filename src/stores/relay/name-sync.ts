import { filledText, isRecord, optional, or, record, text } from "#shared/readers.ts";
import { snMatches } from "#shared/device-serial.ts";
import { t } from "#src/i18n/index.ts";
import { vornAuthedQcapJSON } from "#src/services/account/index.ts";
import { captureDeviceNameCache, type DeviceBinding, saveDeviceNameCache } from "#src/services/devices/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { again } from "#src/services/page/again.ts";
import { tellUser } from "#src/utils/notices.ts";
import { sessionKey, standingNow } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../connection/index.ts";
import { names, useRelayStore } from "./store.ts";

const DEVICE_LIMIT_MS = 5000;
const AGAIN_MS = 30_000;

/** The places where a device's name stands, and whether they still belong together. */
type CloudDeviceNameIo = {
  current: () => boolean;
  readCloud: () => Promise<string | undefined>;
  /** Answers the name that the cloud keeps. */
  writeCloud: (name: string, onlyIfEmpty: boolean) => Promise<string>;
  readLocal: () => Promise<string | undefined>;
  writeLocal: (name: string) => Promise<unknown>;
  publish: (name: string) => void;
  /** The name that was given here has given way to one that came from elsewhere at the same time. */
  overruled: (name: string) => void;
};

/** A rename elsewhere counts as one of the same moment until the name was read so often. */
const LOOKS_AFTER_RENAME = 2;

export type CloudDeviceNameSync = ReturnType<typeof createCloudDeviceNameSync>;

/** Keeps one name in cloud, device and list. The cloud's is the true one. */
export function createCloudDeviceNameSync(io: CloudDeviceNameIo) {
  let tail: Promise<unknown> = Promise.resolve();
  let copied: string | undefined;
  let syncing: Promise<string | undefined> | undefined;
  let last: string | undefined;
  let given: { name: string; before: string | undefined; looks: number } | undefined;

  const requireCurrent = () => {
    if (!io.current()) throw new Error("device name scope changed");
  };
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    requireCurrent();
    return result;
  };
  /** One piece of work after the other, however the one before has ended. */
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => {
    const result = tail.then(() => {
      requireCurrent();
      return work();
    });
    tail = result.catch(() => {});
    return result;
  };
  const reconcile = async (): Promise<string | undefined> => {
    let name = (await step(io.readCloud()))?.trim();
    if (!name) {
      const own = (await step(io.readLocal()))?.trim();
      if (!own) return undefined;
      // A name that somebody has given elsewhere meanwhile wins.
      name = await step(io.writeCloud(own, true));
    }
    io.publish(name);
    last = name;
    // A cloud that still says the old one is only late.
    if (given && name !== given.name && name !== given.before) io.overruled(name);
    if (given && (name !== given.name || --given.looks === 0)) given = undefined;
    if (name !== copied) {
      await step(io.writeLocal(name));
      copied = name;
    }
    return name;
  };
  const sync = (): Promise<string | undefined> => (syncing ??= inTurn(reconcile).finally(() => (syncing = undefined)));

  return {
    sync,
    async rename(value: string): Promise<string> {
      const wanted = value.trim();
      if (!wanted) throw new Error("device name is required");
      const kept = await inTurn(async () => {
        const name = await step(
          io.writeCloud(wanted, false).catch(async (error: unknown) => {
            // The answer may be lost, and the name given.
            const now = await io.readCloud().catch(() => undefined);
            if (now?.trim() !== wanted) throw error;
            return wanted;
          }),
        );
        io.publish(name);
        copied = undefined;
        given = { name, before: last, looks: LOOKS_AFTER_RENAME };
        return name;
      });
      inTurn(reconcile).catch(() => {});
      return kept;
    },
  };
}

const cloudRecord = record({ id: filledText(1024), deviceSn: filledText(128), deviceName: or(text(1024), "") });
const given = record({ device_sn: optional(text(64)), device_name: optional(text(400)) });

const sessions = new WeakMap<LocalServerClient, { key: string; sync: CloudDeviceNameSync }>();

/** The one sync of this device over this connection. */
export function deviceNameSession(
  { id, device_sn: sn }: DeviceBinding,
  client: LocalServerClient,
): CloudDeviceNameSync {
  const { isOver } = standingNow();
  const key = `${sessionKey()}:${id}`;
  const known = sessions.get(client);
  if (known?.key === key) return known.sync;
  const current = () => {
    const { phase, result } = useConnectionStore.getState();
    const isListed = useRelayStore.getState().devices.some((one) => one.id === id && snMatches(one.device_sn, sn));
    return !isOver() && phase === "connected" && result?.client === client && isListed;
  };
  const path = `/api/vorn/v1/devices/${encodeURIComponent(id)}`;
  const nameIn = (answer: unknown): string => {
    const row = cloudRecord(answer);
    if (!current() || row?.id !== id || !snMatches(row.deviceSn, sn)) throw new Error("device name binding changed");
    return row.deviceName.trim();
  };
  const readDevice = async () => {
    const info = given(await client.getDeviceInfo({ timeoutMs: DEVICE_LIMIT_MS }));
    if (!snMatches(info?.device_sn, sn)) throw new Error("local device name identity mismatch");
    return info?.device_name || undefined;
  };
  const sync = createCloudDeviceNameSync({
    current,
    readCloud: async () => {
      const read = captureDeviceNameCache();
      const answer = await vornAuthedQcapJSON("GET", path);
      const name = nameIn(isRecord(answer) ? answer["device"] : undefined);
      return saveDeviceNameCache(read, sn, name) ?? (name || undefined);
    },
    writeCloud: async (deviceName, onlyIfEmpty) => {
      const read = captureDeviceNameCache();
      const body = { deviceName, onlyIfEmpty };
      const name = nameIn(await vornAuthedQcapJSON("PATCH", `${path}/name`, { body, repeatable: true }));
      if (!name) throw new Error("cloud device name missing");
      return saveDeviceNameCache(read, sn, name, !onlyIfEmpty) ?? name;
    },
    readLocal: readDevice,
    writeLocal: (name) => client.setDeviceName(name, { timeoutMs: DEVICE_LIMIT_MS }),
    publish: (name) => names.applyCloudDeviceName(id, sn, name),
    overruled: (name) => tellUser("info", t("notice:deviceRenamed", { name })),
  });
  sessions.set(client, { key, sync });
  return sync;
}

/** Keeps the name of the connected device the same everywhere. The result ends that. */
export function keepDeviceName(client: LocalServerClient, bindingId: string): () => void {
  const pass = () => {
    const binding = useRelayStore.getState().devices.find(({ id }) => id === bindingId);
    if (binding)
      deviceNameSession(binding, client)
        .sync()
        .catch(() => {});
  };
  pass();
  return again(AGAIN_MS, pass);
}
