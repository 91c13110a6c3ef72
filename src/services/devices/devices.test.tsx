import { expect, onTestFinished, test, vi } from "vitest";
import { session, setRegion, tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { signedInCloud } from "#test/support/signed-in-cloud.ts";
import { clearAllAuthState } from "../account/index.ts";
import { normalizeVornDevice } from "./binding.ts";
import {
  bindDeviceToCloudWithToken,
  captureDeviceNameCache,
  deleteExactDeviceBinding,
  getDeviceTunnelAddress,
  listBindings,
  mergeOwnedCloudHostRecords,
  mintDeviceTunnelGrant,
  nextBindings,
  pickPostLoginRoute,
  saveDeviceNameCache,
  withCachedDeviceName,
  type DeviceBinding,
} from "./index.ts";

const DEVICES = "GET /api/vorn/v1/devices";

beginWithoutAccount();

async function signedIn() {
  const home = await signedInCloud();
  home.cloud.reportDevice({ sn: "MVT1", name: "Study", model: "Tolv", lanIp: "127.1.0.2", port: 9090 });
  return home;
}

const row = { id: "b1", deviceSn: "MVT1", boundAt: "2026-12-01T08:00:00Z" };
const binding: DeviceBinding = { id: "b1", device_sn: "MVT1", user_id: "ann" };
const bound = { ...binding, created_at: row.boundAt, updated_at: row.boundAt };

test.each([
  ["nothing more", {}, {}],
  ["no id", { id: null }, { id: "" }],
  ["an empty address beside a good one", { lan_ip: " ", lanIp: "127.1.0.2" }, { lan_ip: "127.1.0.2" }],
  ["empty values", { deviceName: "", cloud_port: 0, peer_id: null, cloud_host: "" }, {}],
  [
    "its presence",
    { presence_snapshot: { deviceSn: "MVT1", peerId: "p", cloud_port: 7, local_server_port: 1 } },
    { peer_id: "p", cloud_port: 7 },
  ],
  ["the presence of another device", { presenceSnapshot: { device_sn: "MVT2", peerId: "p" } }, {}],
  [
    "snapshots",
    {
      basicSnapshot: { device_sn: "MVT1", modelName: "Tolv" },
      runtime_snapshot: {
        device: { deviceSn: "MVT1" },
        runtime: { cpu_usage_percent: 101, memory_usage_percent: 31 },
        agents: { count: 2.7 },
      },
    },
    {
      basic_snapshot: { device_sn: "MVT1", model_name: "Tolv" },
      runtime_snapshot: { device: { device_sn: "MVT1" }, runtime: { memory_usage_percent: 31 }, agents: { count: 2 } },
    },
  ],
  [
    "snapshots of another device",
    {
      basic_snapshot: { device_sn: "MVT2" },
      runtime_snapshot: { device: { device_sn: "MVT2" }, agents: { count: 2 } },
    },
    {},
  ],
])("a cloud record with %s", (_what, more, expected) => {
  expect(normalizeVornDevice({ ...row, ...more }, "ann")).toEqual({ ...bound, ...expected });
});

test("the device list comes from the cloud; its names stay known while the cloud is away", async () => {
  const { cloud } = await signedIn();
  const [device, ...others] = await listBindings();
  expect(others).toEqual([]);
  expect(device).toMatchObject({
    device_sn: "MVT1",
    device_name: "Study",
    user_id: tokenStorage.getUserSub(),
    lan_ip: "127.1.0.2",
    local_server_port: 9090,
  });
  cloud.fail(DEVICES, "reset");
  await expect(listBindings()).rejects.toThrow();
  expect(withCachedDeviceName(binding).device_name).toBe("Study");

  cloud.fail(DEVICES, { code: "unavailable", reason: "BUSY" });
  await expect(listBindings()).rejects.toThrow("/api/vorn/v1/devices 503: ");
  clearAllAuthState();
  expect([await listBindings(), withCachedDeviceName(binding)]).toEqual([[], binding]);
});

test("a name that was given while the list was on its way stays", async () => {
  const { cloud, world } = await signedIn();
  await listBindings();
  cloud.fail(DEVICES, { hold: "list" });
  const slow = listBindings();
  await world.holds.held("list");
  expect(saveDeviceNameCache(captureDeviceNameCache(), "mvt1", " Library ", true)).toBe("Library");
  world.holds.release("list");
  expect((await slow)[0]).toMatchObject({ device_name: "Library", basic_snapshot: { device_name: "Library" } });
  expect((await listBindings())[0]?.device_name).toBe("Study");
});

test("who signs in while a list is on its way doesn't get the one of the account before", async () => {
  const { cloud, world, signIn } = await signedIn();
  cloud.fail(DEVICES, { hold: "list" });
  const before = listBindings();
  await world.holds.held("list");
  expect(nextBindings()).toBe(before);
  signIn();
  expect((await nextBindings()).map(({ device_sn }) => device_sn)).toEqual(["MVT1"]);
  world.holds.release("list");
  await expect(before).rejects.toThrow();
});

test("the name cache keeps to its account and its bounds", async () => {
  const { signIn } = await signedIn();
  const before = captureDeviceNameCache();
  const stored = () => storage.getString(STORAGE_KEYS.deviceNamesByOwner);
  expect([saveDeviceNameCache(before, "MVT1", "Study"), saveDeviceNameCache(before, "MVT1", "Old")]).toEqual([
    "Study",
    "Study",
  ]);
  const once = stored();
  expect(saveDeviceNameCache(captureDeviceNameCache(), "MVT1", "Study")).toBe("Study");
  expect(saveDeviceNameCache(captureDeviceNameCache(), "MVT1", " ")).toBe("Study");
  expect(stored()).toBe(once);
  for (let at = 0; at < 100; at++) saveDeviceNameCache(captureDeviceNameCache(), `${1000 - at}`, "n".repeat(300));
  const { names } = captureDeviceNameCache();
  expect([Object.keys(names).length, names["901"]?.name.length, names["1000"]]).toEqual([64, 200, undefined]);

  signIn();
  expect(saveDeviceNameCache(before, "MVT1", "Late", true)).toBeUndefined();
  for (const damaged of ["{", '{"version":2,"revision":1,"owners":{}}', "x".repeat(70_000)]) {
    storage.setString(STORAGE_KEYS.deviceNamesByOwner, damaged);
    expect(saveDeviceNameCache(captureDeviceNameCache(), "MVT1", "Study")).toBe("Study");
  }
});

test("rented devices get the address of their host, also while its list can't be read", async () => {
  const hosts = [
    { deviceSn: "MVT1" },
    { deviceSn: "MVT1", cloudHost: "a.example" },
    { deviceSn: "MVT1", cloudHost: "b.example", cloudPort: 7 },
  ];
  const merged = [{ ...binding, cloud_host: "a.example", cloud_port: 9090, device_kind: "cloud_host" }];
  expect(await mergeOwnedCloudHostRecords([binding], () => Promise.resolve(hosts))).toEqual(merged);
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  const fails = () => Promise.reject(new Error("away"));
  expect(await mergeOwnedCloudHostRecords([binding], fails)).toEqual(merged);
  await signedIn();
  expect(await mergeOwnedCloudHostRecords([binding], fails)).toEqual([binding]);
  expect(warned).toHaveBeenCalledTimes(2);
  warned.mockRestore();
});

test("devices can be unbound and bound, and get their tunnels", async () => {
  const { cloud } = await signedIn();
  const [device = binding] = await listBindings();
  expect(await getDeviceTunnelAddress(" MVT1 ")).toMatch(/^https:/);
  expect([await getDeviceTunnelAddress(""), await getDeviceTunnelAddress("MVT2")]).toEqual(["", ""]);
  expect(await mintDeviceTunnelGrant("MVT1", { timeoutMs: 5000 })).toMatchObject({ slug: "mvt1" });
  await expect(mintDeviceTunnelGrant(" ")).rejects.toThrow("TUNNEL_DEVICE_SN_REQUIRED");

  expect([await deleteExactDeviceBinding(device), await deleteExactDeviceBinding(device)]).toEqual([
    "deleted",
    "already-gone",
  ]);
  await expect(deleteExactDeviceBinding({ ...device, id: " " })).rejects.toThrow("DEVICE_UNBIND_BINDING_REQUIRED");
  expect(await listBindings()).toEqual([]);
  cloud.acceptBindToken("token", "MVT1");
  expect(await bindDeviceToCloudWithToken("token")).toMatchObject({ deviceSn: "MVT1" });
});

test("after the sign-in an account without a device sets one up; a cloud that is away keeps nobody out", async () => {
  const { cloud, world } = await signedIn();
  expect(await pickPostLoginRoute()).toEqual({ to: "/workspace/chat" });
  for (const device of await listBindings()) await deleteExactDeviceBinding(device);
  // What was decided holds for a moment, for sign-in and workspace both ask.
  await expect.poll(pickPostLoginRoute).toEqual({ to: "/onboarding/setup" });
  cloud.fail(DEVICES, "reset");
  await expect.poll(pickPostLoginRoute).toEqual({ to: "/workspace/chat" });

  const expired = vi.fn();
  onTestFinished(session.onExpired(expired));
  cloud.fail(DEVICES, { hold: "list" });
  const slow = pickPostLoginRoute();
  await world.holds.held("list");
  setRegion("CN");
  world.holds.release("list");
  await expect(slow).rejects.toMatchObject({ name: "SessionBoundaryError" });
  expect(expired).not.toHaveBeenCalled();
});
