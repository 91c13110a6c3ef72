import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { expect } from "vitest";
import type { HomeOptions } from "#sim/home.ts";
import { hostForTest } from "./host.ts";
import { homeForTest } from "./simulated-home.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** The main window's page of a signed-in user, who moves files between an empty folder here and the first device. */
export async function transferPage(options: HomeOptions = {}, folder = temporaryFolder()) {
  const here = temporaryFolder();
  const home = await homeForTest({ keep: temporaryFolder(), ...options });
  const device = home.devices[0]!;
  const { sn, host: address, port } = device;
  const start = async () => {
    const recorded = hostForTest({ settings: home.settings, folder });
    const desktop = await recorded.open();
    const sign = (ownerId: string, sessionEpoch = 1) =>
      desktop.accountSession!.is!({ state: "active", ownerId, sessionEpoch });
    sign("robin");
    await desktop.deviceConnections!.syncBindings!(0, 1, [
      { sn, shape: "device", addresses: [{ host: address, port }], peerId: null },
    ]);
    await desktop.deviceConnections!.prepare!(sn, Date.now() + 10_000);
    await expect.poll(() => recorded.host.devices.get(sn)?.pool.selected).toBeDefined();
    return { ...recorded, desktop, tasks: desktop.tasks!, sign };
  };
  const exchanged = await fetch(`http://${address}:${port}/api/v1/auth/exchange`, {
    method: "POST",
    headers: { "x-cloud-authorization": `Bearer ${home.clouds.Global.signIn("demo@example.com").access_token}` },
    body: JSON.stringify({ app_instance_id: "a" }),
  });
  const { data } = (await exchanged.json()) as { data: { access_token: string } };
  const session = { baseUrl: `http://${address}:${port}`, deviceSn: sn, accessToken: data.access_token };
  const there = device.files!;
  await mkdir(join(there, "in"), { recursive: true });
  return { here, there, home, device, session, start, ...(await start()) };
}
