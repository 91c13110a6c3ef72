import { expect, onTestFinished, test } from "vitest";
import { SIMULATED_HOME_SETTING, TUNNEL_SERVER_SETTING } from "#shared/cloud-addresses.ts";
import { startPeerServer } from "#sim/peers.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { DeviceRoutePool } from "../device/route-pool.ts";
import { Tunnels } from "./tunnels.ts";

/** A device without a local network, and the host's tunnels to it. */
async function tunnelled({ sn }: { sn?: string } = {}) {
  const { device } = await deviceForTest();
  const peers = await startPeerServer();
  onTestFinished(peers.close);
  peers.add(device.sn, "peer-1", device.tunnel);
  const settings = { [SIMULATED_HOME_SETTING]: "1", [TUNNEL_SERVER_SETTING]: peers.address };
  const logged: string[] = [];
  const log = (_: string, message: string, detail?: unknown) => void logged.push(`${message} ${String(detail)}`);
  const tunnels = new Tunnels({ settings, libraryFolder: "", packaged: true, mayUse: () => true, log });
  const told: (string | undefined)[] = [];
  const pool = new DeviceRoutePool({ onSelected: (route) => told.push(route?.baseUrl) });
  pool.expect("p2p");
  const { close } = tunnels.open({ sn: sn ?? device.sn, peerId: "peer-1", pool, isAttended: () => true });
  onTestFinished(close);
  const health = async (address = pool.selected?.baseUrl) =>
    fetch(`${address}/health`).then(
      ({ status }) => status,
      () => "gone",
    );
  return { device, peers, settings, tunnels, pool, told, logged, close, health };
}

test("a tunnel is offered for as long as its peer is there, and built anew when the library loses it or ends", async () => {
  const { device, peers, pool, told, health, close } = await tunnelled();
  const { baseUrl: first } = await pool.waitForRoute();
  expect(await health()).toBe(200);
  expect(await health(pool.selected?.transferBaseUrl)).toBe(200);
  expect(await (await fetch(`${await pool.selected?.resolveOtaBaseUrl()}/status`)).json()).toMatchObject({ code: 401 });

  peers.turn(device.sn, false);
  await expect.poll(() => pool.selected).toBeUndefined();
  expect(await health(first)).toBe("gone");
  peers.turn(device.sn, true);
  await expect.poll(() => pool.selected?.baseUrl).toBe(first);

  peers.cut(device.sn);
  await expect.poll(() => told.length).toBe(5);
  expect(await health()).toBe(200);
  peers.stopLibraries();
  await expect.poll(() => told.length).toBe(7);
  expect(await health()).toBe(200);
  const last = pool.selected?.baseUrl;
  close();
  expect([pool.selected, await health(last)]).toEqual([undefined, "gone"]);
});

test("nothing goes to another device that has taken the peer's place", async () => {
  const { pool, logged } = await tunnelled({ sn: "OTHER" });
  await expect(pool.waitForRoute()).rejects.toThrow("No verified device route");
  expect(logged.join()).toContain("the tunnel to OTHER is given up Error: The address belongs to device");
});

test("the library's answers to those who ask too early, too late or for something else", async () => {
  const { tunnels, pool, settings } = await tunnelled();
  const others = { libraryFolder: "", packaged: false, mayUse: () => true, log: () => {} };
  const unstarted = new Tunnels({ ...others, settings }).library;
  expect(await unstarted.addMainProcessTunnel("peer-1", 9090, 5000)).toEqual({ code: -6, error: "SDK not started" });
  const without = new Tunnels({ ...others, settings: {} });
  expect(await without.library.startPeertun({ nodeId: "n" })).toEqual({ code: -1, error: "addon not loaded" });
  expect(await without.library.isPeertunPeerOnline("peer-1")).toBe(false);
  const { library } = tunnels;
  await pool.waitForRoute();
  expect(await library.startPeertun({ nodeId: "" })).toEqual({ code: -2, error: "nodeId required" });
  expect(await library.startPeertun({ nodeId: "another" })).toMatchObject({ code: -7 });
  expect(await library.addMainProcessTunnel("peer-1", 22, 5000)).toMatchObject({ code: -14 });
  expect(await library.addMainProcessTunnel("", 9090, 5000)).toMatchObject({ code: -2 });
  expect([await library.isPeertunPeerOnline("peer-1"), await library.isPeertunPeerOnline("peer-2")]).toEqual([
    true,
    false,
  ]);
});
