import { expect, onTestFinished, test } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { BoundDevice } from "#shared/bridge/device-calls.ts";
import { SIMULATED_HOME_SETTING, TUNNEL_SERVER_SETTING } from "#shared/cloud-addresses.ts";
import { startPeerServer } from "#sim/peers.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { hostForTest } from "#test/support/host.ts";

const RESERVATION = "/api/v1/channel/chat-reservation";
const ONBOARDING = "/api/v1/channel/chat%20app/onboarding";
const chat = { kind: "im", conversation_id: "c1", agent_id: "main", holder_token: "h1" };

/** A page of a host that reaches one device by tunnels only. */
async function tunnelledPage() {
  const client = await deviceForTest();
  const { device, token, world } = client;
  const peers = await startPeerServer();
  onTestFinished(peers.close);
  peers.add(device.sn, "peer-1", device.tunnel);
  const settings = { [SIMULATED_HOME_SETTING]: "1", [TUNNEL_SERVER_SETTING]: peers.address };
  const recorded = hostForTest({ settings });
  const { host, open, shell } = recorded;
  const desktop = await open();
  const listed: BoundDevice = { sn: device.sn, shape: "device", addresses: [], peerId: "peer-1" };
  await desktop.deviceConnections?.syncBindings?.(0, 1, [listed]);
  const { route } = (await desktop.deviceConnections?.prepare?.(device.sn, Date.now() + 10_000)) ?? {};
  const window = shell.windows[0]!;
  const caller = { window, page: window.page! };
  const headers = { Authorization: `Bearer ${token}`, "content-type": "application/json" };
  const ask = (baseUrl: string, method: string, path: string, body: object) =>
    desktop.peertun?.localFetch?.({ url: baseUrl + path, method, headers, body: JSON.stringify(body) });
  const asked = () =>
    world.journal.entries
      .filter(({ path }) => path.includes("/channel/"))
      .map(({ method, path, status }) => `${method} ${path.split("/").at(-1)} ${status ?? "-"}`);
  const { system } = recorded;
  return { client, device, peers, host, desktop, open, system, route, caller, ask, asked, headers };
}

const openTunnel = async ({ peertun }: DesktopBridge) => {
  const { localPort = 0 } = (await peertun?.addTunnel?.({ peerId: "peer-1", remotePort: 9090 })) ?? {};
  return `http://127.0.0.1:${localPort}`;
};
const answers = (url: string) =>
  fetch(`${url}/health`).then(
    ({ ok }) => ok,
    () => false,
  );

test("a page's tunnels are its own, and go with it once nobody uses them", async () => {
  const { host, desktop, open, route, caller } = await tunnelledPage();
  await open();
  const { ofPages } = host.tunnels;
  const [first, second] = [await openTunnel(desktop), await openTunnel(desktop)];
  expect([await answers(first), await answers(second)]).toEqual([true, true]);
  const { port } = new URL(first);
  const others = [`http://localhost:${port}`, `https://127.0.0.1:${port}`, `http://a:b@127.0.0.1:${port}`, "x", 7];
  const isOwn = (url: unknown) => ofPages.isOwnedLoopbackTunnelUrl(caller.page, url);
  expect([isOwn(first), ...others.map(isOwn)]).toEqual([true, false, false, false, false, false]);
  const peerOf = (url: unknown, port?: number) => ofPages.ownedLoopbackTunnelPeerId(caller, url, port);
  expect([peerOf(first), peerOf(first, 18_828), peerOf(route?.baseUrl)]).toEqual(["peer-1", null, "peer-1"]);
  expect(ofPages.acquireOwnedLoopbackTunnelLease(caller, first, "peer-2")).toBeNull();
  expect(await desktop.peertun?.addTunnel?.({ peerId: "peer-1", remotePort: 22 })).toMatchObject({ code: -14 });
  const nameless = await desktop.peertun?.start?.({} as { nodeId: string });
  expect(nameless).toEqual({ code: -2, error: "nodeId required" });

  const release = ofPages.acquireOwnedLoopbackTunnelLease(caller, first, "peer-1");
  const remove = (url: string) => desktop.peertun?.removeTunnel?.(Number(new URL(url).port));
  expect([await remove(first), await remove(first), await remove("http://a:1")]).toMatchObject([
    { code: 0 },
    { code: 0 },
    { code: -2 },
  ]);
  expect(await answers(first)).toBe(true);
  caller.window.destroy();
  expect([await answers(first), await answers(second)]).toEqual([true, true]);
  release?.();
  release?.();
  await expect.poll(async () => [await answers(first), await answers(second)]).toEqual([false, false]);
  expect(await answers(route?.baseUrl ?? "")).toBe(true);
});

test("what a page has left on the device is given back when it crashes, over its own tunnel", async () => {
  const { client, desktop, system, caller, ask, asked, headers } = await tunnelledPage();
  const tunnel = await openTunnel(desktop);
  const reserved = await ask(tunnel, "POST", RESERVATION, chat);
  const { data } = JSON.parse(reserved?.ok ? reserved.body : "") as { data: { reservation_id: string } };
  await ask(tunnel, "POST", `${ONBOARDING}/start`, data);
  // One whose answer is lost, sent the usual way.
  client.device.fail(`POST ${RESERVATION}`, "lost-answer");
  const { sn } = client.device;
  const body = JSON.stringify({ ...chat, conversation_id: "c2" });
  const lost = { sn, requestId: crypto.randomUUID(), path: RESERVATION, method: "POST", headers, body };
  expect(await desktop.deviceConnections?.request?.(lost)).toMatchObject({ ok: false });
  // One that the page gives back by itself.
  const third = await ask(tunnel, "POST", RESERVATION, { ...chat, conversation_id: "c3" });
  const { data: own } = JSON.parse(third?.ok ? third.body : "") as { data: object };
  await ask(tunnel, "DELETE", RESERVATION, { ...chat, conversation_id: "c3", ...own });

  const before = asked().length;
  system.pageLost(caller.window);
  await expect
    .poll(() => asked().slice(before).toSorted())
    .toEqual([
      "DELETE chat-reservation 200",
      "DELETE chat-reservation 200",
      "POST cancel 200",
      "POST chat-reservation 200",
    ]);
  await expect.poll(() => answers(tunnel)).toBe(false);
});

test.each([
  ["waits for what is to be given back", true, ["POST chat-reservation 200", "DELETE chat-reservation 200"]],
  ["doesn't wait for a device that is away", false, ["POST chat-reservation 200"]],
])("the end of the application %s", async (_, there, requests) => {
  const { peers, device, host, ask, asked, route } = await tunnelledPage();
  await ask(route?.baseUrl ?? "", "POST", RESERVATION, chat);
  peers.turn(device.sn, there);
  await expect.poll(() => host.devices.get(device.sn)?.pool.selected !== undefined).toBe(there);
  expect(await host.quit.ask()).toBe(true);
  await host.quit.over;
  expect(asked()).toEqual(requests);
});

test("the end of the application gives back what is held, also while the device is slow to answer", async () => {
  const { client, host, ask, asked, route } = await tunnelledPage();
  const { baseUrl = "" } = route ?? {};
  const started = await ask(baseUrl, "POST", `${ONBOARDING}/start`, {});
  const { data } = JSON.parse(started?.ok ? started.body : "") as { data: object };
  client.device.fail(`POST ${ONBOARDING}/poll`, { hold: "scan" });
  void ask(baseUrl, "POST", `${ONBOARDING}/poll`, data);
  await expect.poll(() => client.world.holds.names).toEqual(["scan"]);
  expect(await host.quit.ask()).toBe(true);
  await expect.poll(asked).toContain("POST cancel 200");
  client.world.holds.release("scan");
  await host.quit.over;
});
