import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { captureDeviceSessionScope } from "#src/services/local-server/index.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { getCurrentLocalServerClient, makeConnectionGuard, selectRefusal, useConnectionStore } from "./index.ts";

const EXCHANGE = "POST /api/v1/auth/exchange";
const state = () => useConnectionStore.getState();

beforeEach(() => void vi.spyOn(console, "warn").mockReturnValue());

/** A signed-in page that knows two devices, both on the local network. */
async function twoDevices() {
  const page = await signedInPage();
  onTestFinished(() => state().disconnect());
  const [study, cabin] = page.home.devices as [SimulatedDevice, SimulatedDevice];
  cabin.lan = true;
  await cabin.settled();
  const listed = page.home.devices.map(({ sn, host, port }) => ({
    sn,
    shape: "device" as const,
    addresses: [{ host, port }],
    peerId: null,
  }));
  await globalThis.desktop?.deviceConnections?.syncBindings?.(0, 1, listed);
  return { ...page, study, cabin };
}

test("a connection stands with its client and its session; letting go ends both", async () => {
  const { study } = await twoDevices();
  const connecting = state().connect(study.sn);
  expect(state()).toMatchObject({ phase: "discovering", targetSn: study.sn, result: null });
  // Whoever asks for the same device meanwhile waits for the same attempt.
  expect(state().connect(study.sn.toLowerCase())).toBe(connecting);
  await connecting;
  const { sn: deviceSn, host, port } = study;
  expect(state()).toMatchObject({ phase: "connected", result: { deviceSn, mode: "lan", host, port } });
  expect(captureDeviceSessionScope(getCurrentLocalServerClient())?.isCurrent()).toBe(true);

  const isOver = makeConnectionGuard(study.sn);
  expect(isOver()).toBe(false);
  state().disconnect();
  expect([isOver(), state().phase, state().targetSn, getCurrentLocalServerClient()]).toEqual([
    true,
    "idle",
    null,
    undefined,
  ]);
});

test("a device that was never found is known to be away", async () => {
  const { study } = await twoDevices();
  study.lan = false;
  await study.settled();
  const triedLocally = vi.fn();
  await state().connect(study.sn, { onLocalNetworkFailure: triedLocally });
  expect(state()).toMatchObject({ phase: "failed", routesBySn: { [study.sn]: null } });
  expect(state().phaseDetail).toContain("Check that it’s on");
  expect(triedLocally).toHaveBeenCalledOnce();
});

test("the device that was asked for last is the one that is connected", async () => {
  const { home, study, cabin } = await twoDevices();
  study.fail(EXCHANGE, { hold: "slow" });
  const first = state().connect(study.sn);
  await home.world.holds.held("slow");
  await state().connect(cabin.sn);
  home.world.holds.release("slow");
  await first;
  expect(state()).toMatchObject({ phase: "connected", result: { deviceSn: cabin.sn } });
});

test("a device that refuses the account says so to everyone who asked, and can be tried again", async () => {
  const { home, study } = await twoDevices();
  const rejected = vi.fn();
  study.fail(EXCHANGE, { status: 403, json: { code: 10_041, data: { reason: "device_unbound" } } });
  await Promise.all([state().connect(study.sn, { onBindingRejected: rejected }), state().connect(study.sn)]);
  expect(rejected).toHaveBeenCalledOnce();
  expect(state()).toMatchObject({ phase: "failed", result: null, targetSn: study.sn });
  await state().reconnect();
  expect(state()).toMatchObject({ phase: "connected", connectionIntent: "reconnect" });
  expect(home.world.journal.unknown).toEqual([]);
});

test("why a device that answers doesn't let the page in is told until it does", async () => {
  const { home, study } = await twoDevices();
  study.fail(EXCHANGE, { status: 503, json: { error: { code: "UPSTREAM_UNAVAILABLE", message: "" } } });
  await state().connect(study.sn);
  const route = await globalThis.desktop?.deviceConnections?.currentRoute?.(study.sn);
  useConnectionStore.setState({ routesBySn: { [study.sn]: route ?? null } });
  onTestFinished(() => state().prunePresenceForDevices([]));
  expect(selectRefusal(state())).toBe("Your device isn’t ready yet. Try again in a moment.");

  // At home without internet: the device is there, but wants a token that only the cloud gives.
  const headers = { "x-morvane-cloud-auth-error": "token_missing" };
  study.fail(EXCHANGE, { status: 401, headers, json: { code: 401 } });
  home.clouds.Global.fail("POST /api/vorn/v1/auth/refresh", "reset");
  await state().reconnect();
  const noInternet = "Couldn’t reach the cloud. Check your internet connection, or try again in a few minutes.";
  expect(selectRefusal(state())).toBe(noInternet);

  study.fail(EXCHANGE, { hold: "slow" });
  const again = state().reconnect({ automatic: true });
  await home.world.holds.held("slow");
  expect(selectRefusal(state())).toBe(noInternet);
  home.world.holds.release("slow");
  await again;
  expect([state().phase, selectRefusal(state())]).toEqual(["connected", ""]);
});
