import { expect, onTestFinished, test, vi } from "vitest";
import { normalizeCapture } from "#shared/memory/capture.ts";
import type { PortableMemorySnapshot } from "#shared/memory/snapshot.ts";
import { LocalHttpError } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { until } from "#test/support/until.ts";
import { usePortableMemoryStore } from "./store.ts";
import { followMemoryDevice } from "./trace.ts";

test("a device that refuses the copies is asked again only with another right", async () => {
  vi.spyOn(tokenStorage, "getUserSub").mockReturnValue("ann");
  onTestFinished(() => {
    globalThis.desktop = undefined;
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  globalThis.desktop = {
    portableMemory: { setTransport: async () => ({ ok: true, scopeRevision: 1 }) },
  } as unknown as typeof globalThis.desktop;
  let token = "first";
  const setDavState = vi.fn(() => Promise.reject(new LocalHttpError(403)));
  const client = { deviceSn: "MVT1", ensureAuth: async () => {}, setDavState, getAuthToken: () => token };
  useConnectionStore.setState({
    phase: "connected",
    result: { deviceSn: "MVT1", mode: "lan", baseUrl: "http://127.0.0.1:1/", client } as never,
  });
  followMemoryDevice();
  /** Each key that is noted brings a new state of the memory. */
  const type = async () => {
    for (let todayEventCount = 0; todayEventCount < 60; todayEventCount++) {
      const snapshot = { accountId: "ann", enabled: true, privacy: false, backupTargetSn: "MVT1", todayEventCount };
      const more = { backupCredentialsRequired: true, capture: normalizeCapture({}) };
      usePortableMemoryStore.setState({ snapshot: { ...snapshot, ...more } as PortableMemorySnapshot });
      await new Promise((resolve) => setTimeout(resolve));
    }
  };
  await type();
  expect(setDavState).toHaveBeenCalledOnce();
  token = "second";
  await type();
  expect(setDavState).toHaveBeenCalledTimes(2);
});

test("with the memory off, a device that comes back is freed of what was deleted meanwhile", async () => {
  vi.spyOn(tokenStorage, "getUserSub").mockReturnValue("ann");
  onTestFinished(() => {
    globalThis.desktop = undefined;
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  const setBackupTarget = vi.fn(async () => undefined);
  const portableMemory = { setTransport: async () => ({ ok: true, scopeRevision: 1 }), setBackupTarget };
  globalThis.desktop = { portableMemory } as unknown as typeof globalThis.desktop;
  const snapshot = { accountId: "ann", enabled: false, backupTargetSn: "CABIN", deletionsOwed: ["STUDY"] };
  usePortableMemoryStore.setState({ snapshot: snapshot as unknown as PortableMemorySnapshot });
  followMemoryDevice();
  const connect = (deviceSn: string) =>
    useConnectionStore.setState({
      phase: "connected",
      result: { deviceSn, mode: "lan", baseUrl: "http://127.0.0.1:1/", client: {} } as never,
    });
  connect("OFFICE");
  connect("STUDY");
  await until(() => setBackupTarget.mock.calls.length > 0);
  expect(setBackupTarget.mock.calls).toEqual([["STUDY", "ann"]]);
});
