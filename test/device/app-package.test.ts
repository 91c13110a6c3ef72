import { createHash, randomBytes } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { places } from "../support/places.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const IMPORT = "/api/v1/apps/admin/import";

test("a chosen app package of 100 MB reaches the device whole, over its web service or, without one, its plain API", async () => {
  const { home, open } = await places["the desktop application"]("test/device/client-page.ts");
  const [device] = home.devices;
  if (!device) throw new Error("the home has no device");
  const bytes = randomBytes(100 * 2 ** 20);
  const file = join(temporaryFolder(), "garden.app");
  await writeFile(file, bytes);
  const page = await open();
  await page.waitForFunction(() => "devices" in globalThis);

  // The browser's own command, because the library would send a copy without a path.
  const session = await page.context().newCDPSession(page);
  await page.evaluate(() => void (document.body.innerHTML = '<input type="file">'));
  const input = await session.send("Runtime.evaluate", { expression: 'document.querySelector("input")' });
  await session.send("DOM.setFileInputFiles", { files: [file], objectId: input.result.objectId ?? "" });

  const { identifier = "", password = "" } = home.ready.accounts.find(({ region }) => region === "Global") ?? {};
  const { sn, host, port, identityKey } = device;
  await page.evaluate(
    async ({ identifier, password, sn, host, port, identityKey }) => {
      await devices.loginWithAuthProxy(identifier, password);
      devices.expectIdentity(sn, identityKey);
      const addresses = [{ host, port }];
      await desktop?.deviceConnections?.syncBindings?.(0, 1, [{ sn, shape: "device", addresses, peerId: null }]);
      await desktop?.deviceConnections?.prepare?.(sn, Date.now() + 10_000);
    },
    { identifier, password, sn, host, port, identityKey },
  );
  const send = () =>
    page.evaluate(
      async ({ sn, host, path }) => {
        const client = devices.createLocalServerClient(host, sn, undefined, true);
        const body = document.querySelector("input")?.files?.[0];
        const headers = { "Content-Type": "application/octet-stream" };
        const response = await client.request(path, { method: "POST", headers, body, raw: true, timeoutMs: 280_000 });
        return (await response.json()) as { data: { size: number; sha256: string } };
      },
      { sn, host, path: IMPORT },
    );
  const whole = { size: bytes.length, sha256: createHash("sha256").update(bytes).digest("hex") };
  for (const bridge of [true, false]) {
    device.bridge = bridge;
    expect((await send()).data).toMatchObject(whole);
  }
  const sent = home.world.journal.entries.filter((entry) => entry.path.endsWith(IMPORT));
  expect(sent.map((entry) => entry.path)).toEqual([`/bridge${IMPORT}`, IMPORT]);
});
