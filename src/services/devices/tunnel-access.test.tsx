import { expect, test } from "vitest";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { acquireDeviceTunnelAccess, getCurrentDeviceTunnelAddress } from "./tunnel-access.ts";

const STATE = "/api/v1/channel/tunnel-grant/state";
const region = "overseas";

async function tunnelPage() {
  const { device, home } = await connectedPage();
  const client = getCurrentLocalServerClient() ?? expect.fail("no device");
  const slug = device.sn.toLowerCase();
  const told = (more: object) => {
    const state = { capability: "device_tunnel_grant_v1", ready: true, revision: 3, slug, ...more };
    device.fail(`GET ${STATE}`, { status: 200, json: { code: 200, data: state } });
  };
  /** What was written anywhere on the way. */
  const written = () =>
    home.world.journal.entries
      .filter(({ method, path }) => method !== "GET" && path.includes("tunnel"))
      .map(({ path }) => path.split("/").slice(-2).join("/"));
  return { device, client, slug, told, written };
}

test("a device gets its grant itself, once, and replaces it only where it has to", async () => {
  const { client, slug, told, written } = await tunnelPage();
  expect(await getCurrentDeviceTunnelAddress(client)).toBe("");
  const access = await acquireDeviceTunnelAccess(client, { region });
  expect(access).toEqual({
    reuseCurrentGrant: true,
    base_url: `https://${slug}.tunnel.sim-cloud.example/dav`,
    region,
    slug,
  });
  expect(await acquireDeviceTunnelAccess(client, { region: "china" })).toEqual(access);
  expect(await getCurrentDeviceTunnelAddress(client)).toBe(access.base_url);
  expect(written()).toEqual(["tunnel-grant/ensure"]);

  const broken = { base_url: access.base_url, repair_required: true, revision: 1 };
  told(broken);
  await expect(acquireDeviceTunnelAccess(client, { region })).rejects.toThrow("TUNNEL_GRANT_REPAIR_REQUIRED");
  told(broken);
  await acquireDeviceTunnelAccess(client, { region, repairIfRequired: true });
  expect(written()).toHaveLength(2);
});

test("an older device gets a grant from the page", async () => {
  const { device, client, slug, written } = await tunnelPage();
  device.fail(`GET ${STATE}`, { status: 404, json: { code: 404, msg: "not found" } });
  const access = await acquireDeviceTunnelAccess(client, { region });
  expect(access).toMatchObject({ reuseCurrentGrant: false, region, slug, grant: { slug } });
  expect(written()).toEqual(["tunnel/token"]);
});

test.each([
  "http://SLUG.t.example/dav",
  "https://other.t.example/dav",
  "https://SLUG.t.example/dav/x",
  "https://SLUG.t.example/dav?a=1",
])("%s isn't the device's own address", async (address) => {
  const { client, slug, told } = await tunnelPage();
  told({ base_url: address.replace("SLUG", slug) });
  await expect(acquireDeviceTunnelAccess(client, { region })).rejects.toThrow("TUNNEL_GRANT_PROTOCOL_ERROR");
});
