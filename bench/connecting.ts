import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Scope } from "#shared/scope.ts";
import { startHome } from "#sim/home.ts";
import { startApplicationHere } from "#test/support/application-here.ts";
import { buildModulePage } from "#test/support/build-module-page.ts";
import { build } from "#tools/build.ts";
import type { Side } from "./row.ts";

/** An address that takes connections and says nothing. */
async function silentAddress(scope: Scope): Promise<{ lanIp: string; port: number }> {
  const silence = createServer(() => {});
  await new Promise<void>((resolve) => void silence.listen(0, "127.0.0.1", resolve));
  scope.add(() => void silence.close());
  return { lanIp: "127.0.0.1", port: (silence.address() as AddressInfo).port };
}

/** From the end of a sign-in in the application until the device can be worked with. */
export async function timeToDevice(scope: Scope, { addressIsDead = false } = {}): Promise<Side> {
  await build();
  const home = await startHome({ pace: 0 });
  scope.add(() => void home.close());
  const [device] = home.devices;
  const account = home.ready.accounts.find(({ region }) => region === "Global");
  if (!device || !account) throw new Error("The home is empty");
  if (addressIsDead)
    home.clouds.Global.reportDevice({ sn: device.sn, name: device.name, ...(await silentAddress(scope)) });

  const pages = await mkdtemp(join(tmpdir(), "page-"));
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });
  scope.add(() => void remove(pages));
  await buildModulePage("test/connection/connection-page.ts", pages);
  // Each time everything is new: nobody has signed in on this computer, and nothing is known of the device.
  return async () => {
    const folder = await mkdtemp(join(tmpdir(), "application-"));
    const application = await startApplicationHere(folder, pages, home.settings);
    try {
      const { page } = await application.open();
      await page.waitForFunction(() => "device" in globalThis);
      return await page.evaluate(({ identifier, password }) => globalThis.device.signIn(identifier, password), account);
    } finally {
      await application.end();
      await remove(folder);
    }
  };
}
