import { createServer } from "node:net";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { deviceAt } from "../support/device-for-test.ts";
import { places } from "../support/places.ts";

const PAGE = "test/connection/connection-page.ts";

async function signIn({ home, open }: Awaited<ReturnType<(typeof places)["a plain browser"]>>) {
  const page = await open();
  const { identifier = "", password = "" } = home.ready.accounts.find(({ region }) => region === "Global") ?? {};
  await page.waitForFunction(() => "device" in globalThis);
  const given = [identifier, password] as const;
  await page.evaluate(([identifier, password]) => device.signIn(identifier, password), given);
  return page;
}

/** On a busy computer the application takes another way at first, until this one has answered. */
const isOnLocalNetwork = (page: Page, { sn }: SimulatedDevice) =>
  expect.poll(() => page.evaluate(() => device.connected())).toBe(`${sn} lan`);

test.each(["a plain browser", "the desktop application"] as const)(
  "in %s the device is there right after the sign-in, and again after a reload",
  async (place) => {
    const opened = await places[place](PAGE);
    const [study] = opened.home.devices as [SimulatedDevice];
    const page = await signIn(opened);
    await isOnLocalNetwork(page, study);
    await page.reload();
    await page.waitForFunction(() => "device" in globalThis);
    await isOnLocalNetwork(page, study);
  },
);

test("nothing waits for an address at which nobody answers", async () => {
  const opened = await places["the desktop application"](PAGE);
  const { home } = opened;
  const [study] = home.devices as [SimulatedDevice];
  const silence = createServer(() => {});
  await new Promise<void>((resolve) => void silence.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void silence.close());
  const { port } = silence.address() as AddressInfo;
  home.clouds.Global.reportDevice({ sn: study.sn, name: "Study", lanIp: "127.0.0.1", port });
  const page = await signIn(opened);
  await isOnLocalNetwork(page, study);
});

test("a plain browser finds a device that has got another address", async () => {
  const opened = await places["a plain browser"](PAGE);
  const { home } = opened;
  const [study, cabin] = home.devices as [SimulatedDevice, SimulatedDevice];
  const page = await signIn(opened);
  study.lan = false;
  await study.settled();
  await page.evaluate(() => device.lookAtNetwork("online"));
  await expect.poll(() => page.evaluate(() => device.connection().phase)).toBe("failed");

  const moved = await deviceAt(cabin.host, { world: home.world, sn: study.sn, identity: study.identity });
  home.clouds.Global.reportDevice({ sn: study.sn, name: study.name, lanIp: moved.host, port: moved.port });
  await page.evaluate(() => device.relay().refreshDevices());
  await expect.poll(() => page.evaluate(() => device.connection().result?.host)).toBe(moved.host);
});

test("a plain browser finds a device that has moved within a few seconds, by itself", async () => {
  const opened = await places["a plain browser"](PAGE);
  const { home } = opened;
  const [study, cabin] = home.devices as [SimulatedDevice, SimulatedDevice];
  const page = await signIn(opened);
  await isOnLocalNetwork(page, study);
  study.lan = false;
  const moved = await deviceAt(cabin.host, { world: home.world, sn: study.sn, identity: study.identity });
  home.clouds.Global.reportDevice({ sn: study.sn, name: study.name, lanIp: moved.host, port: moved.port });
  // Whoever works with the device notices it first.
  void page.evaluate(() =>
    device
      .client()
      ?.getDeviceInfo()
      .catch(() => undefined),
  );
  const host = () => page.evaluate(() => device.connection().result?.host);
  await expect.poll(host, { timeout: 20_000 }).toBe(moved.host);
});

test("a plain browser finds its device again, and changes to the one that was chosen last, if it is there", async () => {
  const opened = await places["a plain browser"](PAGE);
  const [study, cabin] = opened.home.devices as [SimulatedDevice, SimulatedDevice];
  cabin.lan = true;
  await cabin.settled();
  const { name, host: lanIp, port } = cabin;
  opened.home.clouds.Global.reportDevice({ sn: cabin.sn, name, lanIp, port });
  const page = await signIn(opened);
  const phase = () => page.evaluate(() => device.connection().phase);
  // As on a computer without any network, where a simulated home still answers.
  await page.evaluate(() => void Object.defineProperty(navigator, "onLine", { get: () => false }));

  study.lan = false;
  await study.settled();
  await page.evaluate(() => device.lookAtNetwork("online"));
  await expect.poll(phase).toBe("failed");
  study.lan = true;
  await expect.poll(phase).toBe("connected");

  const { entries } = opened.home.world.journal;
  const before = entries.length;
  const switched = await page.evaluate(
    async ([study, cabin]) => {
      const wishes = Array.from({ length: 10 }, (_, at) => (at % 2 ? study : cabin)).concat(cabin);
      await Promise.all(wishes.map((sn) => device.relay().switchToDevice(sn)));
      return device.connection().result?.deviceSn;
    },
    [study.sn, cabin.sn] as const,
  );
  expect(switched).toBe(cabin.sn);
  // On a slow line, ten attempts at once would each take too long.
  expect(entries.slice(before).filter(({ at, path }) => at === cabin.sn && path === "/health")).toHaveLength(1);
  study.lan = false;
  await study.settled();
  expect(await page.evaluate((sn) => device.relay().switchToDevice(sn), study.sn)).toBe(false);
  expect(await page.evaluate(async () => (await device.client()?.getDeviceInfo())?.device_sn)).toBe(cabin.sn);
});
