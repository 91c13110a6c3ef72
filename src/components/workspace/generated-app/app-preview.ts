import { matching, record, time, list, text } from "#shared/readers.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

/** The page's storage is small, and also holds what the user has written. */
const MOST_PREVIEWS = 12;
const LONGEST_LIFE_MS = 30 * 86_400_000;

const previews = list(
  record({
    deviceSn: text(128),
    appName: text(64),
    version: text(256),
    capturedAt: time,
    dataUrl: matching(/^data:image\/jpeg;base64,[A-Za-z0-9+/]+=*$/, 140_000),
  }),
);

const stored = () => {
  const found = storage.readObject(STORAGE_KEYS.appPreviews);
  return (found.kind === "ok" && previews(found.value)) || [];
};
const keep = (all: ReturnType<typeof stored>) => storage.keep(STORAGE_KEYS.appPreviews, all);

/** How an app looked the last time, while this version of it is the one that runs. */
export function loadGeneratedAppPreview(deviceSn: string, appName: string, version: string): string | undefined {
  const found = stored().find((one) => one.deviceSn === deviceSn && one.appName === appName);
  const holds = found && found.version === version && isRecent(found.capturedAt, LONGEST_LIFE_MS);
  return holds ? found.dataUrl : undefined;
}

export function removeGeneratedAppPreview(deviceSn: string, appName: string): void {
  const all = stored();
  const others = all.filter((one) => one.deviceSn !== deviceSn || one.appName !== appName);
  if (others.length !== all.length) keep(others);
}

export function keepGeneratedAppPreview(deviceSn: string, appName: string, version: string, dataUrl: string): void {
  const others = stored().filter((one) => one.deviceSn !== deviceSn || one.appName !== appName);
  keep([{ deviceSn, appName, version, capturedAt: Date.now(), dataUrl }, ...others].slice(0, MOST_PREVIEWS));
}
