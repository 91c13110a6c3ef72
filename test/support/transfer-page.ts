import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { expect } from "vitest";
import type { Home, HomeOptions } from "#sim/home.ts";
import { hostForTest } from "./host.ts";
import { bearerFor, homeForTest } from "./simulated-home.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** What a page has that works with the home's first device. */
export async function deviceSession(home: Home) {
  const [device] = home.devices;
  const baseUrl = `http://${device!.host}:${device!.port}`;
  const exchanged = await fetch(`${baseUrl}/api/v1/auth/exchange`, {
    method: "POST",
    headers: { "x-cloud-authorization": `Bearer ${bearerFor(home, device?.sn)}` },
    body: JSON.stringify({ app_instance_id: "a" }),
  });
  const { data } = (await exchanged.json()) as { data: { access_token: string } };
  return { baseUrl, deviceSn: device!.sn, accessToken: data.access_token };
}

/** The main window's page of a signed-in user, who moves files between an empty folder here and the first device. */
export async function transferPage(options: HomeOptions = {}, folder = temporaryFolder()) {
  const here = temporaryFolder();
  const home = await homeForTest({ keep: temporaryFolder(), ...options });
  const device = home.devices[0]!;
  const { sn, host: address, port } = device;
  const start = async () => {
    const recorded = hostForTest({ settings: home.settings, folder, platform: "darwin" });
    const desktop = await recorded.desktopOf(recorded.host.main.open());
    const sign = (ownerId: string, sessionEpoch = 1) =>
      desktop.accountSession!.is!({ state: "active", ownerId, sessionEpoch });
    sign("robin");
    await desktop.deviceConnections!.syncBindings!(0, 1, [
      { sn, shape: "device", addresses: [{ host: address, port }], peerId: null },
    ]);
    // The user has chosen the folder, for what goes and for what comes.
    recorded.answers.folder.push(here, here);
    await desktop.dialogs!.selectUploadFolder!();
    await desktop.dialogs!.selectDownloadDirectory!();
    await desktop.deviceConnections!.prepare!(sn, Date.now() + 10_000);
    await expect.poll(() => recorded.host.devices.get(sn)?.pool.selected).toBeDefined();
    return { ...recorded, desktop, tasks: desktop.tasks!, sign };
  };
  const session = await deviceSession(home);
  const there = device.files!;
  await mkdir(join(there, "in"), { recursive: true });
  return { here, there, home, device, session, start, ...(await start()) };
}
