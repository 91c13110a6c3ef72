import { expect, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import type { BoundDevice } from "#shared/bridge/device-calls.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { fetchPeerIdBySn } from "#src/services/devices/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";

const CREATE = "POST /bridge/api/v1/chat/agents/main/sessions";

/** A page whose device has a web service, which the host knows by now. */
async function bridged(prepare?: (device: SimulatedDevice) => void) {
  const page = await connectedPage((device) => {
    device.bridge = true;
    prepare?.(device);
  });
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("nothing is connected");
  const asked = () =>
    page.home.world.journal.entries
      .filter(({ at }) => at === page.device.sn)
      .filter(({ path }) => !/device\/info|capabilities|health/.test(path))
      .map(({ route, method, path, status }) => `${route} ${method} ${path} ${status ?? "-"}`);
  const isBridged = async () => {
    await client.listAllChatSessions();
    return asked().at(-1)?.includes("/bridge/") ?? false;
  };
  await expect.poll(isBridged).toBe(true);
  return { ...page, client, asked };
}

test("reads, writes and long operations travel over the device's web service once it is known to have one", async () => {
  const { client, asked, device } = await bridged();
  await client.createChatSession("main");
  const scans: unknown[] = [];
  const emptied = await client.sseRequest("DELETE", "/api/v1/file/recycle/empty", undefined, {
    onScan: (data) => scans.push(data),
  });
  expect([scans.length, emptied]).toEqual([1, expect.anything()]);
  const picture = await client.request("/api/v1/system/device", { raw: true });
  expect(await picture.json()).toMatchObject({ code: 200 });
  expect(asked().slice(-3)).toEqual([
    `lan ${CREATE} 200`,
    "lan DELETE /bridge/api/v1/file/recycle/empty 200",
    "lan GET /bridge/api/v1/system/device 200",
  ]);

  // A token that the device refused before anything ran is replaced, and the write is sent again.
  device.fail(CREATE, "reject-before-execution");
  await client.createChatSession("main");
  expect(asked().slice(-3)).toEqual([`lan ${CREATE} 401`, "lan POST /api/v1/auth/exchange 200", `lan ${CREATE} 200`]);
});

test("a web service that is announced without the device's envelope is used all the same", async () => {
  const agent_bridge = {
    v1: true,
    prefix: "/bridge",
    schema: 1,
    instance_id: "i-1",
    base_v1_ready: true,
    auth_mode: "gateway",
    manifest_revision: "2026.12",
  };
  const { client, asked } = await bridged((device) => {
    // The host asks for itself, and so does the page.
    for (const _ of ["host", "page"])
      device.fail("GET /gateway/v1/capabilities", { status: 200, json: { agent_bridge } });
  });
  await client.getRecentFiles();
  expect(asked().at(-1)).toBe("lan GET /bridge/api/v1/file/recent-activity 200");
});

test("what a device's web service has is asked the older way where the host doesn't carry it", async () => {
  const { client, asked } = await bridged();
  const host = desktop;
  const cloud = { kind: "cloud", baseUrl: client.baseUrl, transferBaseUrl: client.baseUrl } as const;
  const currentRoute = () => Promise.resolve(cloud);
  globalThis.desktop = { ...host, deviceConnections: { ...host?.deviceConnections, currentRoute } };
  await client.grantPermission("/", "path", { agentId: "main" });
  expect(asked().at(-1)).toMatch(/POST .*\/permissions\/grant 200/);

  const request = () => Promise.resolve({ kind: "unavailable" } as const);
  globalThis.desktop = { ...host, webService: { ...host?.webService, request } };
  await client.getRecentFiles();
  expect(asked().at(-1)).toBe("lan GET /api/v1/file/recent 200");
});

test("a write that may have run isn't sent again, on no way; one that can't have run goes the other way once", async () => {
  const { client, asked, device } = await bridged();
  const { sn, host, port } = device;
  const peerId = (await fetchPeerIdBySn(sn)) ?? null;
  const listed: BoundDevice = { sn, shape: "device", addresses: [{ host, port }], peerId };
  await desktop?.deviceConnections?.syncBindings?.(0, 2, [listed]);
  const before = asked().length;
  device.fail(CREATE, "lost-answer");
  await expect(client.createChatSession("main")).rejects.toMatchObject({ requestMayHaveReachedServer: true });
  expect(asked().slice(before)).toEqual([`lan ${CREATE} -`]);
  device.lan = false;
  await device.settled();
  await client.createChatSession("main");
  const written = asked()
    .slice(before + 1)
    .filter((line) => line.includes("POST"));
  expect(written).toEqual([expect.stringMatching(/^tunnel POST .*\/sessions 200$/)]);
});
