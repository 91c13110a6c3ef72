import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { DesktopRoute } from "#shared/device-route.ts";
import { LocalHttpError } from "#src/services/local-server/index.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import {
  desktopRouteResult,
  gateVerdict,
  IdentityMismatchError,
  assertEndpointIdentity,
  prepareDesktopConnection,
  registerDeviceUnboundHandler,
  verifyEndpointIdentity,
} from "./index.ts";

beforeEach(() => void vi.spyOn(console, "warn").mockReturnValue());

const route = (kind: DesktopRoute["kind"], baseUrl: string, more = {}): DesktopRoute => ({
  kind,
  baseUrl,
  transferBaseUrl: baseUrl,
  ...more,
});

test.each([
  [route("lan", "http://10.0.0.2:9090"), { port: 9090, wsUrl: "ws://10.0.0.2:9090/ws/chat?v=1", deviceIp: "10.0.0.2" }],
  [route("lan", "http://10.0.0.2"), { port: 80, deviceIp: "10.0.0.2" }],
  [route("p2p", "http://127.0.0.1:4000", { peerId: "p" }), { tunnelPort: 4000, peerId: "p" }],
  [route("p2p", "http://127.0.0.1:4000"), { tunnelPort: 4000 }],
  [
    route("cloud", "https://box.example"),
    { port: 443, wsUrl: "wss://box.example/ws/chat?v=1", cloudHost: "box.example", cloudPort: 443 },
  ],
])("a connection says how its device is reached: %o", (way, expected) => {
  expect(desktopRouteResult("MVT1", way)).toMatchObject({ mode: way.kind, baseUrl: way.baseUrl, ...expected });
});

const answers = (...given: (string | Error)[]) => ({
  fetchIdentity: vi.fn(async () => {
    const answer = given.shift() ?? "";
    if (answer instanceof Error) throw answer;
    return { sn: answer };
  }),
});

test.each([
  ["the same device, written in another way", [" mvt1 "], 0, { status: "match", actualSn: " mvt1 " }],
  ["another device", ["MVT2"], 1, { status: "mismatch", actualSn: "MVT2" }],
  ["no such address", [new LocalHttpError(404), "MVT1"], 1, { status: "unavailable", reason: "not_found" }],
  ["nothing said, twice", ["", ""], 1, { status: "unavailable", reason: "error" }],
  ["a failure, then the name", [new LocalHttpError(503), "MVT1"], 1, { status: "match", actualSn: "MVT1" }],
])("an endpoint is trusted only when it names the device: %s", async (_, given, retries, verdict) => {
  expect(await verifyEndpointIdentity(answers(...given), "MVT1", { retries })).toEqual(verdict);
  expect(gateVerdict(verdict as never).accept).toBe(verdict.status === "match");
});

test("the refusal names the way and what was found there", async () => {
  const refusal = assertEndpointIdentity(answers("MVT2"), "MVT1", "lan 10.0.0.2:9090");
  await expect(refusal).rejects.toThrow(new IdentityMismatchError("lan 10.0.0.2:9090: SN mismatch (got MVT2)"));
});

async function listed() {
  const page = await signedInPage();
  const { host, port, sn } = page.device;
  const device = { sn, shape: "device" as const, addresses: [{ host, port }], peerId: null };
  await globalThis.desktop?.deviceConnections?.syncBindings?.(0, 1, [device]);
  return page;
}

test("a prepared connection has its token, and leads where the device is by then", async () => {
  const { device, home } = await listed();
  device.fail("POST /api/v1/auth/exchange", { hold: "exchange" });
  const preparing = prepareDesktopConnection(device.sn);
  await home.world.holds.held("exchange");
  const moved = route("p2p", `http://127.0.0.1:${device.tunnel.api}`);
  const { deviceConnections } = globalThis.desktop ?? {};
  globalThis.desktop = {
    ...globalThis.desktop,
    deviceConnections: { ...deviceConnections, currentRoute: async () => moved },
  } as typeof globalThis.desktop;
  home.world.holds.release("exchange");
  const result = await preparing;
  expect(result).toMatchObject({ deviceSn: device.sn, mode: "p2p", baseUrl: moved.baseUrl });
  expect(result.client.getAuthToken()).toBeTruthy();
});

test("a device that was unbound elsewhere is reported, and nothing is connected", async () => {
  const { device, home } = await listed();
  const unbound = vi.fn();
  onTestFinished(registerDeviceUnboundHandler(unbound));
  home.clouds.Global.unbind(device.sn);
  await expect(prepareDesktopConnection(device.sn)).rejects.toMatchObject({ name: "DeviceUnboundError" });
  expect(unbound).toHaveBeenCalledWith(device.sn);
});

test("a device that isn't there fails, and says when its address on the local network was tried", async () => {
  const { device } = await listed();
  device.lan = false;
  await device.settled();
  const triedLocally = vi.fn();
  await expect(prepareDesktopConnection(device.sn, triedLocally)).rejects.toThrow("No verified device route");
  expect(triedLocally).toHaveBeenCalledOnce();
});
