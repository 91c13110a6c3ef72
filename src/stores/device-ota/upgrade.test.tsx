import { expect, onTestFinished, test, vi } from "vitest";
import { canonicalSn } from "#shared/device-serial.ts";
import { releaseOf } from "#sim/device/firmware/releases.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { persistVornAuthBundle } from "#src/services/account/index.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { connectedPage, turnTo } from "#test/support/connected-page.ts";
import { deviceAt } from "#test/support/device-for-test.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { until } from "#test/support/until.ts";
import { orderDownload, orderUpgrade, refreshFirmware, startFirmware } from "./firmware.ts";
import { takeStatus } from "./statuses.ts";
import { useDeviceOtaStore } from "./store.ts";
import { noticeUpgrade, pace } from "./upgrade-watch.ts";

const ORDERS = ["POST /morvane/ota/v1/downloads", "POST /morvane/ota/v1/upgrades"];

async function openPage() {
  useDeviceOtaStore.setState({ bySn: {}, upgradesBySn: {} });
  const usual = { ...pace };
  Object.assign(pace, { lookEveryMs: 100, beginsWithinMs: 3000 });
  onTestFinished(() => void Object.assign(pace, usual));
  const { home, device } = await connectedPage();
  device.firmware.release = releaseOf("4.3.0");
  const sn = canonicalSn(device.sn)!;
  const state = () => useDeviceOtaStore.getState().bySn[sn] ?? {};
  const client = () => useConnectionStore.getState().result!.client;
  const is = (wanted: string) => until(() => state().status?.state === wanted);
  const asked = (order: string) =>
    home.world.journal.entries.filter(({ method, path, executed }) => executed && `${method} ${path}` === order).length;
  /** As somebody would who presses again when nothing has come of it. */
  const upgrade = async () => {
    await refreshFirmware(client());
    const { latest } = state();
    if (!latest) throw new Error("nothing is offered");
    if ((await orderDownload(client(), latest)) === "unclear") await orderDownload(client(), latest);
    await until(async () =>
      (await import("./statuses.ts")).readStatus(client()).then((now) => now?.state === "downloaded"),
    );
    await orderUpgrade(client(), latest);
    await until(() => state().outcome !== undefined);
  };
  return { home, device, sn, state, client, is, asked, upgrade };
}

test("whatever request of an upgrade is lost, each order goes out once, and what is told is what runs", async () => {
  const begin = async () => {
    const page = await openPage();
    return {
      world: page.home.world,
      play: page.upgrade,
      wrong: () => {
        const { outcome, currentVersion } = page.state();
        const twice = ORDERS.filter((order) => page.asked(order) > 1);
        if (twice.length) return `ordered twice: ${twice.join()}`;
        const runs = page.device.firmware.version;
        if (outcome && outcome.version !== runs) return `told ${outcome.end} ${outcome.version}, and ${runs} runs`;
        return outcome?.end === "completed" && currentVersion !== "4.3.0" ? "it is called done" : undefined;
      },
    };
  };
  expect(await eachCut(begin)).toEqual([]);
});

test.each([
  ["the power fails while it loads", "downloading", "works", { end: "completed", version: "4.3.0" }],
  ["the power fails while it writes", "upgrading", "works", { end: "rolled-back", version: "4.2.0" }],
  ["the new one doesn't start", undefined, "rolls-back", { end: "rolled-back", version: "4.2.0" }],
] as const)("an upgrade in which %s ends as told", async (_, cutIn, fate, outcome) => {
  const { device, state, is, upgrade } = await openPage();
  device.firmware.release = releaseOf("4.3.0", { fate });
  const running = upgrade();
  if (cutIn) {
    await until(() => device.firmware.status.state === cutIn && Number(device.firmware.status["percent"]) > 30);
    device.power.cut();
    setTimeout(() => device.power.back(), 300);
  }
  await running;
  expect(state().outcome).toEqual(outcome);
  await is(device.firmware.status.state);
});

test("a device that installs models refuses the download, and doesn't seem to have begun it", async () => {
  const { device, state, client } = await openPage();
  await refreshFirmware(client());
  device.firmware.stepMs = 60_000;
  device.firmware.loadModels(["speech"]);
  await expect(orderDownload(client(), state().latest!)).rejects.toThrow("previous task not finished");
});

test("of a device that never comes back the user hears, and the page can go on with another one", async () => {
  const { device, sn, upgrade } = await openPage();
  pace.longestSilenceMs = 500;
  device.firmware.release = releaseOf("4.3.0", { fate: "never-returns" });
  const running = upgrade();
  await until(() => useDeviceOtaStore.getState().upgradesBySn[sn]?.isSilent);
  expect(useDeviceOtaStore.getState().isUpgrading(sn)).toBe(false);
  // It is still looked for.
  device.power.back();
  await running;
  expect(useDeviceOtaStore.getState().upgradesBySn).toEqual({});
});

test("while the computer slept, the device wasn't silent", async () => {
  const { device, sn, client, upgrade } = await openPage();
  device.firmware.release = releaseOf("4.3.0", { fate: "never-returns" });
  const looks = vi.spyOn(client(), "getCloudForwardAuthToken");
  const running = upgrade();
  await until(() => device.firmware.status.state === "rebooting");
  const { now } = Date;
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + 20 * 60_000);
  onTestFinished(() => clock.mockRestore());
  looks.mockClear();
  await until(() => looks.mock.calls.length > 2);
  expect(useDeviceOtaStore.getState().isUpgrading(sn)).toBe(true);
  device.power.back();
  await running;
});

test("what a finished upgrade explains ends soon, also when the way to the device isn't found again", async () => {
  const { state, upgrade } = await openPage();
  pace.returnsWithinMs = 300;
  await upgrade();
  expect(state().completedRecovery).toEqual({});
  await until(() => state().completedRecovery === undefined);
});

test("whoever takes the place of a silent device isn't asked what it installs, for that tells who the user is", async () => {
  const { home, device } = await openPage();
  const asked = () => home.world.journal.entries.filter(({ path }) => path.startsWith("/morvane/ota")).length;
  // In a plain browser nobody else makes sure of it.
  const host = globalThis.desktop;
  globalThis.desktop = undefined;
  onTestFinished(() => void (globalThis.desktop = host));
  persistVornAuthBundle(home.clouds.Global.signIn("demo@example.com"), true);
  const client = createLocalServerClient(device.host, device.sn, device.port);
  const before = asked();
  await noticeUpgrade(client);
  expect(asked()).toBeGreaterThan(before);
  device.lan = false;
  await device.settled();
  await deviceAt(device.host, { world: home.world, sn: device.sn });
  const then = asked();
  await noticeUpgrade(client);
  expect(asked()).toBe(then);
});

test("what happens at the device is heard once and in its order, also across a cut line, and nobody asks meanwhile", async () => {
  const { home, device, sn } = await openPage();
  const end = startFirmware();
  onTestFinished(end);
  await until(() => home.world.journal.entries.some(({ path }) => path === "/gateway/v1/device-sync/snapshot"));
  const seen: number[] = [];
  const unsubscribe = useDeviceOtaStore.subscribe(({ bySn }, before) => {
    const { percent } = bySn[sn]?.status ?? {};
    if (percent !== undefined && bySn[sn]?.status !== before.bySn[sn]?.status) seen.push(percent);
  });
  onTestFinished(unsubscribe);
  const count = () => home.world.journal.entries.filter(({ path }) => path.startsWith("/morvane/ota")).length;
  await until(() => count() > 1);
  const asked = count();
  const tell = (at: number) =>
    device.firmware.announce("ota.status", {
      state: "downloading",
      busy: true,
      operation: "firmware",
      percent: at / 10,
    });
  for (let at = 1; at <= 500; at++) tell(at);
  await until(() => seen.length >= 500);
  device.power.cut();
  device.power.back();
  for (let at = 501; at <= 1000; at++) tell(at);
  await until(() => seen.length >= 1000);
  expect(seen).toEqual(Array.from({ length: 1000 }, (_, at) => (at + 1) / 10));
  expect(count() - asked).toBeLessThan(5);
});

test("a device that doesn't say how far it is still tells what happens there", async () => {
  const { device, sn } = await openPage();
  for (let time = 0; time < 20; time++) device.fail("GET /gateway/v1/device-sync/snapshot", { status: 500 });
  onTestFinished(startFirmware());
  device.firmware.announce("ota.status", { state: "downloading", busy: true, operation: "firmware", percent: 7 });
  await until(() => useDeviceOtaStore.getState().bySn[sn]?.status?.percent === 7);
});

test("a device that counts anew after a restart is still heard", async () => {
  const { device, sn } = await openPage();
  const tell = (percent: number) =>
    device.firmware.announce("ota.status", { state: "downloading", busy: true, operation: "firmware", percent });
  const isAt = (percent: number) => until(() => useDeviceOtaStore.getState().bySn[sn]?.status?.percent === percent);
  for (let percent = 1; percent <= 20; percent++) tell(percent);
  onTestFinished(startFirmware());
  await until(() => useDeviceOtaStore.getState().bySn[sn]?.status !== undefined);
  tell(21);
  await isAt(21);
  device.power.cut();
  device.firmware.events.length = 0;
  device.power.back();
  tell(1);
  await until(() => useDeviceOtaStore.getState().bySn[sn]?.status?.percent !== 21);
  tell(2);
  await isAt(2);
});

test("nobody waits for a look that began on a way to the device which is gone, and its end changes nothing", async () => {
  const { home, device, state, client } = await openPage();
  device.fail("POST /morvane/ota/v1/firmware/check", { hold: "lost" });
  device.fail("GET /morvane/ota/v1/status", { hold: "lost" });
  const lost = refreshFirmware(client());
  await home.world.holds.held("lost");
  useConnectionStore.getState().disconnect();
  await turnTo(device);
  await refreshFirmware(client());
  expect(state().latest?.version).toBe("4.3.0");
  device.firmware.release = undefined;
  home.world.holds.release("lost");
  await lost;
  expect(state().latest?.version).toBe("4.3.0");
});

test("on another way to the device one line tells what happens there, and the last one ends", async () => {
  await openPage();
  const fetched = vi.spyOn(globalThis, "fetch");
  onTestFinished(() => fetched.mockRestore());
  onTestFinished(startFirmware());
  const lines = () =>
    fetched.mock.calls.flatMap(([address, init]) =>
      typeof address === "string" && address.includes("/device-sync/events") ? [init?.signal?.aborted] : [],
    );
  await until(() => lines().length === 1);
  const { result } = useConnectionStore.getState();
  useConnectionStore.setState({ result: { ...result!, client: { ...result!.client } } });
  await until(() => lines().length === 2);
  expect(lines()).toEqual([true, false]);
});

test("firmware that the device has got by another way isn't offered any more", async () => {
  const { sn, state, client } = await openPage();
  await refreshFirmware(client());
  expect(state().latest?.version).toBe("4.3.0");
  takeStatus(sn, { state: "idle", busy: false, rebooting: false, currentVersion: "4.3.0" });
  expect([state().latest, state().checkState]).toEqual([undefined, "latest"]);
});
