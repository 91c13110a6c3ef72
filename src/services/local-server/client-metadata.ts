import { desktop } from "#src/utils/desktop.ts";

const PLATFORMS: Record<string, string> = { darwin: "macos", win32: "windows" };

/** How this client describes itself to a device. */
export function clientDeviceMetadata(): { client_type: string; client_platform: string; client_display_name: string } {
  const host = desktop();
  if (!host) return { client_type: "web", client_platform: "web", client_display_name: "Web Browser" };
  const platform = host.platform ?? "desktop";
  return {
    client_type: "desktop",
    client_platform: PLATFORMS[platform] ?? platform,
    client_display_name: "Morvane Desktop",
  };
}

let version: string | undefined;
let reading: Promise<void> | undefined;

/** Reads the application's version, until it is known; then `desktopClientVersion` has it. A browser has none. */
export async function primeDesktopClientVersion(): Promise<void> {
  if (version) return;
  reading ??= Promise.resolve(desktop()?.getVersion?.())
    .then((text) => void (version = text || undefined))
    .catch(() => {})
    .finally(() => (reading = undefined));
  await reading;
}

export const desktopClientVersion = (): string | undefined => version;
