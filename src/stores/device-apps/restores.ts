import { create } from "zustand";
import { dictionary, filledText } from "#shared/readers.ts";
import { fetchAppRestore } from "#src/services/apps/beside/versions.ts";
import type { AppVersionRestore } from "#src/services/local-server/domains/app-records.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { pause } from "#src/utils/pause.ts";
import { standingNow, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { reloadNasApps } from "./catalog.ts";

const LOOK_EVERY_MS = 2000;
const MOST = 50;
const TERMINAL: ReadonlySet<string> = new Set(["succeeded", "failed", "interrupted", "outcome_unknown"]);

/** Also a state that this version doesn't know comes to its end. */
export const isRestoreTerminal = ({ state, finished_at }: AppVersionRestore): boolean =>
  finished_at !== "" || TERMINAL.has(state);

/** The versions that are being built again, and those whose outcome the user hasn't put away. */
const useRestores = create<Readonly<Record<string, AppVersionRestore>>>(() => ({}));
subscribeSessionEpochBoundary(() => useRestores.setState({}, true));

type Instance = Pick<DeviceApp, "name" | "created_at">;
const keyOf = (deviceSn: string, { name, created_at }: Instance) => shortHash(`${deviceSn} ${name} ${created_at}`);

export const useAppRestore = (deviceSn: string, app: Instance): AppVersionRestore | undefined =>
  useRestores((all) => all[keyOf(deviceSn, app)]);

/** Outcomes that wait for the user here, by app. They outlive the page. */
const waiting = dictionary(filledText(200), MOST);
const readWaiting = () => waiting(storage.getObject(STORAGE_KEYS.appRestores)) ?? {};
const keepWaiting = (key: string, id: string | undefined) => {
  const { [key]: _before, ...others } = readWaiting();
  storage.keep(
    STORAGE_KEYS.appRestores,
    Object.fromEntries([...Object.entries(others), ...(id ? [[key, id]] : [])].slice(-MOST)),
  );
};

const followed = new Set<string>();

/** Follows it to its end, whether or not somebody looks. */
export async function followAppRestore(deviceSn: string, app: Instance, job: AppVersionRestore): Promise<void> {
  const key = keyOf(deviceSn, app);
  const { isOver } = standingNow();
  keepWaiting(key, job.restore_id);
  useRestores.setState({ [key]: job });
  if (followed.has(key)) return;
  followed.add(key);
  for (let now = job; !isRestoreTerminal(now);) {
    await pause(LOOK_EVERY_MS);
    const client = getCurrentLocalServerClient();
    if (isOver()) break;
    if (client?.deviceSn !== deviceSn) continue;
    const read = await fetchAppRestore(client, app.name).catch(() => undefined);
    if (!read || isOver()) continue;
    now = read;
    useRestores.setState({ [key]: now });
    if (isRestoreTerminal(now)) await reloadNasApps(client);
  }
  followed.delete(key);
}

/** Finds what the device builds already, or how that ended which was begun here. */
export async function attachAppRestore(client: LocalServerClient, app: Instance): Promise<void> {
  const key = keyOf(client.deviceSn, app);
  if (followed.has(key)) return;
  const job = await fetchAppRestore(client, app.name).catch(() => undefined);
  if (job && (!isRestoreTerminal(job) || readWaiting()[key] === job.restore_id))
    void followAppRestore(client.deviceSn, app, job);
}

export function putAwayAppRestore(deviceSn: string, app: Instance): void {
  const key = keyOf(deviceSn, app);
  keepWaiting(key, undefined);
  const { [key]: _outcome, ...others } = useRestores.getState();
  useRestores.setState(others, true);
}
