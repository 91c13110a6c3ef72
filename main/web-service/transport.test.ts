import { randomBytes } from "node:crypto";
import { truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { AppPackageRequest } from "#shared/bridge/web-service-calls.ts";
import { PEER_DIRECTORY_PATH } from "#shared/cloud-protocol.ts";
import { hostForTest } from "#test/support/host.ts";
import { bearerFor, homeForTest } from "#test/support/simulated-home.ts";
import { RouteAdmission } from "./admission.ts";
import { NativeRequests } from "./native-requests.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

const IMPORT = "/api/v1/apps/admin/import";

/** The main window's page of a host, with a token for the home's first device. */
async function webServicePage() {
  const home = await homeForTest();
  const device = home.devices[0]!;
  const { sn, host: address, port } = device;
  const recorded = hostForTest({ settings: home.settings });
  const { host, open, shell, system } = recorded;
  const desktop = await open();
  const window = shell.windows[0]!;
  const directory = home.clouds.Global.url + PEER_DIRECTORY_PATH;
  const found = await fetch(directory, { method: "POST", body: JSON.stringify({ sn }) });
  const { data: peerId } = (await found.json()) as { data: string };
  const bind = (addresses: { host: string; port: number }[], revision: number) =>
    desktop.deviceConnections?.syncBindings?.(0, revision, [{ sn, shape: "device", addresses, peerId }]);
  await bind([{ host: address, port }], 1);
  const prepared = await desktop.deviceConnections?.prepare?.(sn, Date.now() + 10_000);
  const exchanged = await fetch(`http://${address}:${port}/api/v1/auth/exchange`, {
    method: "POST",
    headers: { "x-cloud-authorization": `Bearer ${bearerFor(home, sn)}` },
    body: JSON.stringify({ app_instance_id: "a" }),
  });
  const { data } = (await exchanged.json()) as { data: { access_token: string } };
  const headers = { authorization: `Bearer ${data.access_token}` };
  const pool = host.devices.get(sn)!.pool;
  await expect.poll(() => pool.routeOf("lan") && pool.routeOf("p2p")).toBeDefined();
  const journal = (path: string) =>
    home.world.journal.entries
      .filter((entry) => entry.path.endsWith(path))
      .map(({ route, path }) => `${route} ${path}`);
  const caller = { window, page: window.page! };
  return {
    home,
    device,
    host,
    open,
    system,
    desktop,
    headers,
    pool,
    caller,
    journal,
    directory,
    route: prepared?.route,
    paths: recorded.pageOf(window).paths,
    port: recorded.pageOf(window).port,
  };
}

/** A file that the user has chosen. */
async function chosenPackage(size: number, paths: Map<object, string>) {
  const folder = temporaryFolder();
  const path = join(folder, "app.pkg");
  await writeFile(path, randomBytes(size));
  const file = { name: "app.pkg", size };
  paths.set(file, path);
  return { file, path };
}

const upload = (desktop: DesktopBridge, request: Partial<AppPackageRequest>, file: { name: string; size: number }) =>
  desktop.webService!.uploadAppPackage!(
    { operationId: "upload", deviceSn: "", path: IMPORT, method: "POST", baseUrl: "", ...request },
    file,
  );

test("a package goes from the disk to the device, whichever way leads there and whatever it offers", async () => {
  const { home, device, desktop, headers, pool, paths, port, journal } = await webServicePage();
  const { file, path } = await chosenPackage(70_000, paths);
  const send = async (kind: "lan" | "p2p", more: Partial<AppPackageRequest> = {}) =>
    upload(desktop, { deviceSn: device.sn, headers, baseUrl: pool.routeOf(kind)!.transferBaseUrl, ...more }, file);
  for (const bridge of [false, true]) {
    device.bridge = bridge;
    for (const kind of ["lan", "p2p"] as const) {
      const { status, body } = await send(kind, { path: `${IMPORT}?on_conflict=replace` });
      expect([status, (JSON.parse(body) as { data: { size: number } }).data.size]).toEqual([200, file.size]);
    }
  }
  expect(journal(IMPORT)).toEqual([
    `lan ${IMPORT}`,
    `tunnel ${IMPORT}`,
    `lan /bridge${IMPORT}`,
    `tunnel /bridge${IMPORT}`,
  ]);

  const { path: filePath } = await chosenPackage(5, new Map());
  const { transferBaseUrl: baseUrl } = pool.routeOf("lan")!;
  const request = { operationId: "named", deviceSn: device.sn, headers, baseUrl, path: IMPORT, method: "POST" };
  const named = port.request("webService.uploadAppPackage", [{ request, filePath, fileSize: 5 }]);
  await expect(named).rejects.toThrow("selected local file");

  const { cancelRequest } = desktop.webService!;
  device.fail(`POST /bridge${IMPORT}`, { hold: "unpacking" });
  const unwanted = send("lan", { operationId: "unwanted" });
  await expect.poll(() => home.world.holds.names).toEqual(["unpacking"]);
  await cancelRequest!("unwanted");
  await expect(unwanted).rejects.toThrow("cancelled");
  home.world.holds.release("unpacking");
  await expect.poll(() => journal(IMPORT)).toHaveLength(5);
  await cancelRequest!("early");
  await expect(send("lan", { operationId: "early" })).rejects.toThrow("cancelled");

  device.fail(`POST /bridge${IMPORT}`, "lost-answer");
  await expect(send("lan")).rejects.toThrow(/socket hang up|ECONNRESET/);
  await expect(send("lan", { path: `${IMPORT}?token=x` })).rejects.toThrow("invalid app package upload");
  await expect(send("lan", { method: "PUT" })).rejects.toThrow("invalid app package upload");
  await expect(send("lan", { baseUrl: "http://box.example.com" })).rejects.toThrow("invalid app package upload");
  await expect(send("lan", { headers: {} })).rejects.toThrow("invalid native request");
  await truncate(path, 5);
  await expect(send("lan")).rejects.toThrow("the app package has changed since it was chosen");
  const inMemory = upload(desktop, {}, { name: "x", size: 1 });
  await expect(inMemory).rejects.toThrow("app import requires a selected local file");
  expect(journal(IMPORT)).toHaveLength(6);
});

test.each(["request", "openSse"] as const)(
  "a device that has lost its web service is asked the usual way at once: %s",
  async (how) => {
    const { device, desktop, headers } = await webServicePage();
    const path = "/api/v1/agent/agents";
    const ask = async () =>
      (await desktop.webService![how]!({ operationId: "a", deviceSn: device.sn, path, headers })).kind;
    const askInVain = () => {
      device.fail(`GET /bridge${path}`, { status: 404 });
      return ask();
    };
    device.bridge = true;
    await expect.poll(ask).not.toBe("unavailable");
    expect(await askInVain()).not.toBe("unavailable");
    device.bridge = false;
    expect(await askInVain()).toBe("unavailable");
  },
);

test("a page reads a stream at its own pace, one piece at a time, and alone", async () => {
  const { device, desktop, headers, system, caller, open } = await webServicePage();
  device.bridge = true;
  const { openSse, readSse } = desktop.webService!;
  const path = "/api/v1/file/recycle";
  const stream = async (json: string) => {
    device.fail(`GET /bridge${path}`, { status: 200, json });
    const opened = await openSse!({ operationId: "s", deviceSn: device.sn, path, headers });
    return opened.kind === "stream" ? opened.streamId : "";
  };
  const long = "x".repeat(100_000);
  const id = await stream(long);
  const [first, second] = await Promise.all([readSse!(id), readSse!(id)]);
  expect(second).toEqual({ kind: "error", message: "stream read already in progress" });
  let read = "";
  for (let piece = first; piece.kind === "chunk"; piece = await readSse!(id)) {
    expect(piece.chunkBase64.length).toBeLessThanOrEqual(65_536);
    read += Buffer.from(piece.chunkBase64, "base64").toString();
  }
  expect(read).toBe(JSON.stringify(long));
  const unavailable = { kind: "error", message: "stream unavailable" };
  expect([await readSse!(id), await readSse!("")]).toEqual([unavailable, { kind: "error", message: "invalid stream" }]);

  const unwanted = await stream(long);
  await desktop.webService!.cancelRequest!("s");
  expect(await readSse!(unwanted)).toEqual(unavailable);

  const other = await stream(long);
  const elsewhere = await open();
  expect(await elsewhere.webService?.readSse?.(other)).toEqual(unavailable);
  system.pageLost(caller.window);
  expect(await readSse!(other).catch(() => unavailable)).toEqual(unavailable);
});

test("a transfer goes on over the way that the device is reached by then, and another device gets none of it", async () => {
  const { home, device, host, headers, pool, caller, directory } = await webServicePage();
  const admission = new RouteAdmission({ tunnels: host.tunnels.ofPages, peerDirectories: [directory] });
  const getDevice = (sn: string) => host.devices.get(sn);
  const native = new NativeRequests({ admission, getDevice, isTrustedSender: () => true, loopbackToo: true });
  const lifetime = { isCurrent: () => true };
  const lan = pool.routeOf("lan")!;
  const request = {
    deviceSn: device.sn,
    path: "/api/v1/file/upload",
    method: "POST",
    headers,
    baseUrl: lan.transferBaseUrl,
  };
  const lease = await native.prepareNativeTransfer(caller, request, lifetime);
  if (lease.kind === "legacy") throw new Error("refused");
  expect(lease).toMatchObject({ url: `${lan.transferBaseUrl}${request.path}`, route: { apiPrefix: "" } });
  expect(await lease.fileRoute.nextOrigin()).toBe(lan.transferBaseUrl);
  device.lan = false;
  await expect.poll(() => pool.selected?.kind).toBe("p2p");
  expect(await lease.fileRoute.nextOrigin()).toBe(pool.selected?.transferBaseUrl);
  lease.dispose();
  await expect(lease.fileRoute.nextOrigin()).rejects.toThrow("the request is over");
  host.devices.see(caller.page, true);
  host.devices.select(caller.page, [device.sn]);

  const album = { ...request, path: "/api/v1/album/7/items" };
  const membership = (more: object) => native.prepareAlbumMembership(caller, { ...album, ...more }, lifetime);
  await expect(membership({ path: "/api/v1/album/07/items" })).rejects.toThrow("invalid album membership route");
  await expect(membership({ method: "PUT" })).rejects.toThrow("invalid album membership route");
  // Through a tunnel only the web service may change an album.
  expect(await membership({})).toEqual({ kind: "legacy" });
  device.bridge = true;
  device.lan = true;
  await expect.poll(() => pool.selected?.kind).toBe("lan");
  const prepared = await membership({});
  if (prepared.kind === "legacy") throw new Error("refused");
  expect(prepared.url).toContain("/bridge/api/v1/album/7/items");
  prepared.assertCurrent();
  device.lan = false;
  await expect.poll(() => pool.selected?.kind).toBe("p2p");
  expect(() => prepared.assertCurrent()).toThrow("the request is no longer wanted");
  prepared.dispose();

  const other = home.devices[1]!;
  const astray = { ...request, baseUrl: pool.selected!.transferBaseUrl, deviceSn: other.sn };
  host.devices.syncBindings(caller.page, 0, 9, [
    { sn: device.sn, shape: "device", addresses: [], peerId: host.devices.devicePeer(device.sn) },
    { sn: other.sn, shape: "device", addresses: [], peerId: null },
  ]);
  await expect(native.prepareNativeTransfer(caller, astray, lifetime)).rejects.toThrow("TASK_ROUTE_MISMATCH");
});
