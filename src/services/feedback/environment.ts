import { build } from "#src/constants/build.ts";
import { languageTag } from "#src/i18n/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { withinTime } from "#shared/within-time.ts";

const METADATA_MS = 1500;
const SYSTEMS: Readonly<Record<string, string>> = { darwin: "macos", win32: "windows", linux: "linux" };

/** A value that the host can't give in time is none. */
async function readMetadata(read: (() => Promise<string>) | undefined): Promise<string> {
  if (!read) return "";
  return withinTime(METADATA_MS, read(), () => new Error("late")).then(
    (value) => value.trim(),
    () => "",
  );
}

export type DeviceContext = { nas_sn?: string; connection_path?: string; last_connect_state?: string };
export type DeviceFingerprint = {
  phone: Record<"model" | "os" | "os_version" | "app_version" | "build" | "locale" | "timezone", string>;
  nas: DeviceContext;
};

/** From which client, system and device a report comes. */
export async function collectDeviceFingerprint(nas: DeviceContext): Promise<DeviceFingerprint> {
  const host = desktop();
  const [version, pages] = await Promise.all([
    readMetadata(host?.getSystemVersion),
    readMetadata(host?.getRendererInfo && (async () => (await host.getRendererInfo!()).current)),
  ]);
  const os = SYSTEMS[host?.platform ?? ""] ?? "web";
  return {
    phone: {
      model: navigator.platform || "unknown",
      os,
      os_version: version || (host ? "unknown" : navigator.platform || "unknown"),
      app_version: pages || build.version,
      build: build.revision,
      locale: languageTag(),
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    },
    nas,
  };
}
