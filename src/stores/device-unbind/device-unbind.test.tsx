import { expect, onTestFinished, test } from "vitest";
import { captureClientLogScope, recordCapturedClientLog, setClientLogScope } from "#src/services/client-log/index.ts";
import { flushClientLog } from "#src/services/client-log/stored-log.ts";
import { listBindings } from "#src/services/devices/index.ts";
import { remoteAssistance } from "#src/services/remote-assistance/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { useConnectionStore } from "../connection/index.ts";
import { useRelayStore } from "../relay/index.ts";
import { askBoardToDropOwner, canTakePart, getBoardDeviceUnbindStatus } from "./board.ts";
import { begunRemovals, finishBegunRemovals, keepDevice, markerOf, unbindDevice } from "./index.ts";
import { saveMarker } from "./markers.ts";

test("a device is gone everywhere, whatever request is lost on the way, and nothing here names it", async () => {
  const wrong = await eachCut(async () => {
    const { home, device } = await connectedPage();
    await useRelayStore.getState().refreshDevices();
    const binding = (await listBindings()).find(({ device_sn }) => device_sn === device.sn)!;
    const client = useConnectionStore.getState().result?.client;
    setClientLogScope({ ownerId: tokenStorage.getUserSub() ?? "", deviceSn: device.sn });
    recordCapturedClientLog(captureClientLogScope(), "info", "http", "request.completed", {});
    await flushClientLog();
    setClientLogScope(undefined);
    return {
      world: home.world,
      play: async () => {
        // As somebody who opens the page again until it is done.
        for (let time = 0; time < 3; time++) {
          const current = useConnectionStore.getState().result?.client ?? client;
          const failure = await unbindDevice(binding, current).catch((error: unknown) => error);
          if (failure === undefined) return;
        }
      },
      wrong: async () => {
        const left = (await listBindings()).map(({ device_sn }) => device_sn);
        const stored = Array.from({ length: localStorage.length }, (_, at) => localStorage.key(at) ?? "").filter(
          (key) => [device.sn, device.name].some((word) => localStorage.getItem(key)?.includes(word)),
        );
        const isGone = !left.includes(device.sn) && stored.length === 0 && !markerOf(binding);
        return isGone ? undefined : JSON.stringify([left, markerOf(binding)?.phase, stored]).slice(0, 300);
      },
    };
  });
  expect(wrong).toEqual([]);
});

test("a device that needs a moment to drop its owner is waited for", async () => {
  const { home, device } = await connectedPage();
  home.world.otherForms = true;
  const binding = (await listBindings()).find(({ device_sn }) => device_sn === device.sn)!;
  await unbindDevice(binding, useConnectionStore.getState().result?.client);
  expect([(await listBindings()).some(({ id }) => id === binding.id), markerOf(binding)]).toEqual([false, undefined]);
});

test("what a closed window has left of a removal is finished by the next one", async () => {
  const { device } = await connectedPage();
  const binding = (await listBindings()).find(({ device_sn }) => device_sn === device.sn)!;
  const { id } = binding;
  const begun = { version: 1, operation_id: "begun", binding_id: id, device_sn: device.sn, updated_at: 0 };
  const mine = { ...begun, owner_scope: tokenStorage.getUserSub() ?? "", phase: "CLOUD_DELETE_PENDING" } as const;
  // The other region's cloud has to be asked, and this one's list says nothing of it.
  const there = [{ ...mine, region: "CN" }];
  storage.setObject(STORAGE_KEYS.deviceUnbinds, there);
  await finishBegunRemovals();
  expect(storage.getObject(STORAGE_KEYS.deviceUnbinds)).toEqual(there);
  storage.delete(STORAGE_KEYS.deviceUnbinds);
  await saveMarker(mine);
  await finishBegunRemovals();
  expect([(await listBindings()).some((one) => one.id === id), markerOf(binding)]).toEqual([false, undefined]);
});

/** One whose time is over, as its cloud lists it. */
async function rentedDevice() {
  const { home } = await connectedPage();
  const cloud = home.clouds.Global;
  const rented = cloud.hosts.create(cloud.accountId("demo@example.com"), { product: "cloud-s", readyAt: 0 });
  cloud.reportDevice({ sn: rented.sn, name: "Tolv Cloud", model: "Tolv Cloud" });
  rented.expiresAt = Math.floor(home.world.now() / 1000) - 3600;
  cloud.bind("demo@example.com", rented.sn);
  const listed = async () => (await listBindings()).find(({ device_sn }) => device_sn === rented.sn);
  return { cloud, sn: rented.sn, listed, binding: (await listed())! };
}

test.each(["BOARD_PENDING", "CLOUD_DELETE_PENDING", "LOCAL_FINALIZE_PENDING"] as const)(
  "a device that was set up anew stays, whatever an old removal has left: %s",
  async (phase) => {
    const { device } = await connectedPage();
    const binding = (await listBindings()).find(({ device_sn }) => device_sn === device.sn)!;
    const old = { version: 1, operation_id: "old", binding_id: "earlier", device_sn: device.sn, updated_at: 0, phase };
    const { client } = useConnectionStore.getState().result!;
    await saveMarker({ ...old, owner_scope: tokenStorage.getUserSub() ?? "" });
    expect(markerOf(binding)).toBeUndefined();
    await finishBegunRemovals();
    expect([begunRemovals(), (await listBindings()).some(({ id }) => id === binding.id)]).toEqual([[], true]);
    expect(canTakePart(await getBoardDeviceUnbindStatus(client))).toBe(true);
  },
);

test("a begun removal can be given up as long as the device has its owner", async () => {
  const { device } = await connectedPage();
  const binding = (await listBindings()).find(({ device_sn }) => device_sn === device.sn)!;
  const { client } = useConnectionStore.getState().result!;
  const owner_scope = tokenStorage.getUserSub() ?? "";
  const asked = { version: 1, operation_id: "begun", binding_id: binding.id, device_sn: device.sn, updated_at: 0 };
  const begin = () => saveMarker({ ...asked, owner_scope, board_post_dispatched: true, phase: "BOARD_PENDING" });
  expect([await keepDevice(await begin(), client), markerOf(binding)]).toEqual([true, undefined]);
  // The request had arrived after all.
  const marker = await begin();
  await askBoardToDropOwner(client, "begun");
  expect([await keepDevice(marker, client), markerOf(binding)]).toEqual([false, marker]);
});

test("support is shut out of a device before that leaves the account", async () => {
  const { home, device } = await connectedPage();
  const binding = (await listBindings()).find(({ device_sn }) => device_sn === device.sn)!;
  await remoteAssistance.create(device.sn);
  await unbindDevice(binding, useConnectionStore.getState().result?.client);
  const changes = home.world.journal.entries.filter(({ method }) => method !== "GET");
  expect(changes.slice(-3).map(({ method, path }) => `${method} ${path}`)).toEqual([
    expect.stringMatching(/^DELETE .+\/remote-assistance\/session\//),
    "POST /api/v1/device/unbind",
    `DELETE /api/vorn/v1/devices/${binding.id}`,
  ]);
});

test("a removal that failed on a full disk isn't done by a later start", async () => {
  const { listed, binding } = await rentedDevice();
  const { desktop } = globalThis;
  onTestFinished(() => void (globalThis.desktop = desktop));
  globalThis.desktop = { ...desktop, pageStorage: { keep: () => Promise.reject(new Error("ENOSPC")) } };
  await expect(unbindDevice(binding, undefined)).rejects.toThrow("ENOSPC");
  globalThis.desktop = desktop;
  await finishBegunRemovals();
  expect([(await listed())?.id, markerOf(binding)]).toEqual([binding.id, undefined]);
});

test("a removal that couldn't shut support out isn't done by a later start", async () => {
  const { cloud, listed, binding } = await rentedDevice();
  for (const _ of [1, 2]) cloud.fail("GET /agent/v1/api/devices/:sn/remote-assistance/session", "reset");
  await unbindDevice(binding, undefined).catch(() => {});
  await finishBegunRemovals();
  expect([(await listed())?.id, begunRemovals()]).toEqual([binding.id, []]);
});

test("a rented device whose time is over leaves the account without being asked", async () => {
  const { cloud, listed, binding } = await rentedDevice();
  cloud.fail(`DELETE /api/vorn/v1/devices/${binding.id}`, "lost-answer");
  await unbindDevice(binding, undefined);
  expect([await listed(), markerOf(binding)]).toEqual([undefined, undefined]);
});
