import { expect, onTestFinished, test } from "vitest";
import { captureClientLogScope, recordCapturedClientLog, setClientLogScope } from "#src/services/client-log/index.ts";
import { flushClientLog } from "#src/services/client-log/stored-log.ts";
import { listBindings } from "#src/services/devices/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { useConnectionStore } from "../connection/index.ts";
import { useRelayStore } from "../relay/index.ts";
import { finishBegunRemovals, markerOf, unbindDevice } from "./index.ts";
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
        const isGone = !left.includes(device.sn) && stored.length === 0 && !markerOf(device.sn);
        return isGone ? undefined : JSON.stringify([left, markerOf(device.sn)?.phase, stored]).slice(0, 300);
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
  expect([(await listBindings()).some(({ id }) => id === binding.id), markerOf(device.sn)]).toEqual([false, undefined]);
});

test("what a closed window has left of a removal is finished by the next one", async () => {
  const { device } = await connectedPage();
  const { id } = (await listBindings()).find(({ device_sn }) => device_sn === device.sn)!;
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
  expect([(await listBindings()).some((one) => one.id === id), markerOf(device.sn)]).toEqual([false, undefined]);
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

test("a removal that failed on a full disk isn't done by a later start", async () => {
  const { listed, binding, sn } = await rentedDevice();
  const { desktop } = globalThis;
  onTestFinished(() => void (globalThis.desktop = desktop));
  globalThis.desktop = { ...desktop, pageStorage: { keep: () => Promise.reject(new Error("ENOSPC")) } };
  await expect(unbindDevice(binding, undefined)).rejects.toThrow("ENOSPC");
  globalThis.desktop = desktop;
  await finishBegunRemovals();
  expect([(await listed())?.id, markerOf(sn)]).toEqual([binding.id, undefined]);
});

test("a rented device whose time is over leaves the account without being asked", async () => {
  const { cloud, sn, listed, binding } = await rentedDevice();
  cloud.fail(`DELETE /api/vorn/v1/devices/${binding.id}`, "lost-answer");
  await unbindDevice(binding, undefined);
  expect([await listed(), markerOf(sn)]).toEqual([undefined, undefined]);
});
