import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { isContractMismatchActive, resolveDeviceErrorFeedback } from "#src/services/local-server/index.ts";
import { destroyRelayStore, initRelayStore, startBoundDevices } from "#src/stores/relay/index.ts";
import { newWorld } from "#sim/world.ts";
import { busySources } from "#src/utils/busy-sources.ts";
import { deviceAt } from "#test/support/device-for-test.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { useDeviceOtaStore } from "../device-ota/index.ts";
import { automaticAttempts } from "./automatic-attempts.ts";
import { requestDestructiveReconnect } from "./destructive-reconnect.ts";
import { awaitServices } from "./health-poll.ts";
import {
  getCurrentLocalServerClient,
  makeConnectionGuard,
  recheckContractVersion,
  requestConnectionRetry,
  useConnectionStore,
} from "./index.ts";

const state = () => useConnectionStore.getState();
const MINUTE = 60_000;

beforeEach(() => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
});

afterEach(() => void vi.useRealTimers());

/** A page that is connected, and looks after its device when the test says so. */
async function connectedPage() {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  const page = await signedInPage({ world: newWorld(() => Date.now()) });
  // With a second way to the device, the page might begin on one and go over to the other.
  page.home.peers.turn(page.device.sn, false);
  onTestFinished(destroyRelayStore);
  onTestFinished(startBoundDevices());
  await initRelayStore();
  expect(state().phase).toBe("connected");
  return page;
}

/** The page looks after its device this often, and hears what it says. */
async function look(times: number) {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("nothing is connected");
  const asked = vi.spyOn(client, "probeGatewayReadiness");
  for (let time = 0; time < times; time++) {
    // Somebody is at the page; otherwise it would look more rarely.
    window.dispatchEvent(new Event("pointermove"));
    vi.advanceTimersByTime(15_000);
    await asked.mock.results.at(-1)?.value;
  }
  asked.mockRestore();
}

test("a device that is away for a while is met again where it was left", async () => {
  const { device } = await connectedPage();
  const { result } = state();
  const isOver = makeConnectionGuard(device.sn);
  device.lan = false;
  await expect.poll(() => state().phase).toBe("failed");
  expect(requestConnectionRetry()).toBe(true);
  expect([state().result, isOver()]).toEqual([result, false]);
  device.lan = true;
  await expect.poll(() => state().phase).toBe("connected");
  expect([state().result, isOver()]).toEqual([result, false]);
});

test("after a night's sleep the device answers at once", async () => {
  await connectedPage();
  // Whoever waits for a time now waits for ever.
  vi.useFakeTimers({ toFake: ["Date", "setTimeout"], now: Date.now() + 9 * 60 * MINUTE });
  expect(await getCurrentLocalServerClient()?.listAllChatSessions()).not.toHaveLength(0);
  expect(state().phase).toBe("connected");
});

test("a device that is being upgraded stays connected; one whose services just fail is connected anew", async () => {
  const { device } = await connectedPage();
  const { result } = state();
  onTestFinished(() => useDeviceOtaStore.setState(useDeviceOtaStore.getInitialState(), true));
  const isUpgrading = () => useDeviceOtaStore.getState().isUpgrading(device.sn);
  device.upgrade = "upgrading";
  device.services = "starting";
  await look(1);
  await expect.poll(isUpgrading).toBe(true);
  const failure = await getCurrentLocalServerClient()?.listAllChatSessions().catch(resolveDeviceErrorFeedback);
  expect(failure).toMatchObject({ kind: "upgrade" });
  await look(5);
  expect(state()).toMatchObject({ phase: "connected", result });
  device.upgrade = "idle";
  device.services = "up";
  vi.advanceTimersByTime(5000);
  await expect.poll(isUpgrading).toBe(false);
  device.services = "starting";
  await look(3);
  await expect.poll(() => state().result).not.toBe(result);
  await expect.poll(() => state().phase).toBe("connected");
});

test("whoever waits for the device's services hears of their return at once", async () => {
  const { device } = await connectedPage();
  const phases: string[] = [];
  onTestFinished(
    useConnectionStore.subscribe(({ phase }, before) => {
      if (phase !== before.phase) phases.push(phase);
    }),
  );
  await awaitServices();
  expect(phases).toEqual([]);
  const asked = vi.spyOn(getCurrentLocalServerClient()!, "probeGatewayReadiness");
  device.services = "starting";
  useConnectionStore.setState({ socketStatus: "error" });
  await expect.poll(() => asked.mock.settledResults.at(-1)?.value).toBe("gateway_only");
  device.services = "up";
  await expect.poll(() => phases).toEqual(["reconnecting", "connected"]);
});

test("a socket that broke off leads to another token when the device knows the present one no more", async () => {
  const { device } = await connectedPage();
  const client = getCurrentLocalServerClient();
  const refused = client?.getAuthToken();
  device.forgetOwner();
  await awaitServices();
  await expect.poll(() => [refused, undefined].includes(client?.getAuthToken())).toBe(false);
});

test("another device that takes the address of the connected one gets neither its messages nor the account's token", async () => {
  const { device, home } = await connectedPage();
  const client = getCurrentLocalServerClient();
  device.lan = false;
  await device.settled();
  const stranger = await deviceAt(device.host, { world: home.world });
  const before = home.world.journal.entries.length;
  await expect(client?.createChatSession("main")).rejects.toThrow();
  await awaitServices();
  await expect.poll(() => state().phase).not.toBe("connected");
  const open = ["/health", "/api/v1/device/info"];
  const taken = home.world.journal.entries.slice(before).filter(({ at, path, reason }) => {
    return at === stranger.sn && reason !== "no valid token" && !open.includes(path ?? "");
  });
  expect(taken).toEqual([]);
  await stranger.close();
  device.lan = true;
  await expect.poll(() => state().phase).toBe("connected");
});

test("a device that spoke another version is asked anew, but not while it works for the user", async () => {
  const { device } = await connectedPage();
  expect(await recheckContractVersion()).toBe("skipped");
  device.contractVersion = 5;
  await getCurrentLocalServerClient()?.listAllChatSessions();
  expect(isContractMismatchActive()).toBe(true);
  const end = busySources.set("composerUploads", () => true);
  expect(await recheckContractVersion()).toBe("busy");
  end();
  device.contractVersion = 4;
  expect(await recheckContractVersion({ deviceSn: "OTHER" })).toBe("skipped");
  expect(await recheckContractVersion({ deviceSn: device.sn })).toBe("started");
  expect(state()).toMatchObject({ phase: "connected", connectionIntent: "reconnect" });
  await getCurrentLocalServerClient()?.listAllChatSessions();
  expect(isContractMismatchActive()).toBe(false);
});

test("the chat opens again when a device comes back from its update with the right version", async () => {
  const { device } = await connectedPage();
  device.contractVersion = 5;
  await getCurrentLocalServerClient()?.listAllChatSessions();
  device.lan = false;
  await expect.poll(() => state().phase).toBe("failed");
  expect(isContractMismatchActive()).toBe(true);
  device.contractVersion = 4;
  device.lan = true;
  await expect.poll(isContractMismatchActive).toBe(false);
});

test("what a page tries by itself has an end, and the user's wish begins anew", async () => {
  const { device } = await connectedPage();
  for (let time = 0; time < 5; time++) automaticAttempts.take();
  device.services = "starting";
  await look(3);
  await expect.poll(state).toMatchObject({ phase: "failed", result: null, targetSn: device.sn });
  expect(state().error).toContain("5 times");
  device.services = "up";
  expect(requestConnectionRetry()).toBe(true);
  await expect.poll(() => state().phase).toBe("connected");
  expect(requestConnectionRetry()).toBe(false);
});

test("a connection that seems dead isn't torn down while it works for the user, but not for ever", () => {
  vi.useFakeTimers();
  const reconnect = vi.fn(() => Promise.resolve());
  const before = useConnectionStore.getState();
  onTestFinished(() => useConnectionStore.setState(before, true));
  let isBusy = true;
  onTestFinished(busySources.set("turns", () => isBusy));
  useConnectionStore.setState({ socketStatus: "connected", reconnect });
  const requestAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    requestDestructiveReconnect("health-fail");
    return reconnect.mock.calls.length;
  };
  expect([requestAfter(0), requestAfter(MINUTE), requestAfter(MINUTE)]).toEqual([0, 0, 1]);
  isBusy = false;
  automaticAttempts.reconnectedAt = performance.now();
  expect([requestAfter(9000), requestAfter(1000)]).toEqual([1, 2]);
  automaticAttempts.beginAnew();
});
