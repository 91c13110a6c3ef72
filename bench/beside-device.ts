import { readFileSync } from "node:fs";
import { join } from "node:path";
import { pageRules, startHost, type Host } from "#main/host.ts";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import type { Scope } from "#shared/scope.ts";
import { startDesk } from "#test/shell/desk.ts";
import { build, root } from "#tools/build.ts";
import { type BenchDevice, startDeviceProcess } from "./device-process.ts";

/** A window of the application, and a device that runs in a process of its own. */
export async function openBesideDevice(scope: Scope, filmBytes = 0) {
  const device = await startDeviceProcess(scope, filmBytes);
  return { device, ...(await openWindow(scope, device)) };
}

/** A window of the application whose page lists this device. */
export async function openWindow(scope: Scope, device: Pick<BenchDevice, "sn" | "host" | "port">) {
  await build();
  const bridge = readFileSync(join(root, "out/bridge/bridge.js"), "utf8");
  const desk = await startDesk({ ...pageRules(() => host), bridge });
  scope.add(() => void desk[Symbol.asyncDispose]());
  const { shell, folder } = desk;
  const settings = { ...process.env, [SIMULATED_HOME_SETTING]: "1" };
  const host: Host = startHost({
    shell,
    folder,
    installedPages: folder,
    settings,
    log: () => {},
    edition: "",
    locale: "en",
  });
  const window = host.windows.open({ role: "main", address: "/index.html" });
  await new Promise<void>((resolve) => window.on("loaded", () => resolve()));
  const { sn, host: address, port } = device;
  await desk.inPage(window, (_, listed) => globalThis.desktop?.deviceConnections?.syncBindings?.(0, 1, [listed]), {
    sn,
    shape: "device" as const,
    addresses: [{ host: address, port }],
    peerId: null,
  });
  return { desk, window };
}
