import type { Permission } from "../shell.ts";
import type { Browser } from "./browser.ts";

const permissions: readonly Permission[] = [
  "camera",
  "clipboard-read",
  "clipboard-write",
  "display-capture",
  "geolocation",
  "idle-detection",
  "local-fonts",
  "microphone",
  "midi",
  "notifications",
  "window-management",
];

/** Decides every permission before the first page, so that none ever brings up a question of the browser. */
export async function setPermissions(
  browser: Browser,
  origin: string,
  permits: (permission: Permission) => boolean,
): Promise<void> {
  const set = (name: string, granted: boolean) =>
    browser.send("Browser.setPermission", { permission: { name }, setting: granted ? "granted" : "denied", origin });
  await Promise.all([
    ...permissions.map((name) => set(name, permits(name))),
    // The pages come from this computer and talk with devices in the local network.
    set("loopback-network", true),
    set("local-network", true),
  ]);
}
