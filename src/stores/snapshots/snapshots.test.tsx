import { expect, onTestFinished, test, vi } from "vitest";
import type { Snapshot, SnapshotApi, SnapshotPage } from "#src/services/local-server/domains/snapshots.ts";
import { LocalHttpError, LocalServerError, LocalTransportError } from "#src/services/local-server/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import {
  readSnapshotHistory,
  recordSnapshotFailure,
  recordSnapshotSuccess,
  snapshotHistoryScope,
} from "./failure-history.ts";
import { snapshotRequestUnconfirmedReason } from "./outcome.ts";
import { useSnapshotStore } from "./store.ts";

const store = useSnapshotStore.getState;
const snapshot = (id: string): Snapshot => ({
  id,
  type: "auto",
  takenAt: 1,
  size: 1,
  description: "",
  keepForever: false,
});
const page = (ids: string[], nextCursor: string | null = null): SnapshotPage => ({
  items: ids.map(snapshot),
  nextCursor,
  total: 9,
});
const apiWith = (calls: Partial<SnapshotApi>) => {
  store().reset("MVT1");
  return { deviceSn: "MVT1", ...calls } as SnapshotApi;
};
const ids = () => store().snapshots.map(({ id }) => id);

test("only what was asked for last is listed, and each snapshot once", async () => {
  const slow = Promise.withResolvers<SnapshotPage>();
  const asked = vi.fn((target?: string, cursor?: string) =>
    target === "a" ? slow.promise : Promise.resolve(cursor ? page(["2", "3"]) : page(["1", "2"], "next")),
  );
  const api = apiWith({ listSnapshots: asked });
  const first = store().loadInitialSnapshots(api, "a");
  await store().loadInitialSnapshots(api, "b");
  slow.resolve(page(["of a"]));
  await first;
  expect(ids()).toEqual(["1", "2"]);

  await Promise.all([store().loadMoreSnapshots(api, "b"), store().loadMoreSnapshots(api, "b")]);
  await store().loadMoreSnapshots(api, "a");
  expect([ids(), asked.mock.calls.length]).toEqual([["1", "2", "3"], 3]);
});

const lost = (mayHaveRun: boolean) => new LocalTransportError("gone", "connection_reset", "connect", 1, mayHaveRun);

test.each([
  [lost(true), "SnapshotRestoreResultUnconfirmedError"],
  [lost(false), "SnapshotRestoreNotStartedError"],
  [new LocalHttpError(502), "SnapshotRestoreResultUnconfirmedError"],
  [new LocalHttpError(404), "LocalHttpError"],
  [new LocalServerError(62_041, "locked"), "LocalServerError"],
])("a restore that ends with %s is told as what is known of it", async (failure, name) => {
  const restore = vi.fn(() => Promise.reject(failure));
  await expect(store().restoreSnapshot(apiWith({ restore }), "1", { granularity: "full" })).rejects.toMatchObject({
    name,
  });
  expect(restore).toHaveBeenCalledOnce();
});

test("what another device answers late changes nothing, and a failed task deletes nothing", async () => {
  const answer = Promise.withResolvers<{ status: string }>();
  const api = apiWith({
    listSnapshots: () => Promise.resolve(page(["1", "2"])),
    deleteSnapshot: () => Promise.resolve({ taskId: "t" }),
    getTask: () => answer.promise,
  });
  await store().loadInitialSnapshots(api);
  const deleted = store().deleteSnapshotLocal(api, "1");
  store().reset("MVT2");
  await store().loadInitialSnapshots(api);
  answer.resolve({ status: "done" });
  await deleted;
  expect(ids()).toEqual(["1", "2"]);

  const failing = { ...api, getTask: () => Promise.resolve({ status: "failed", errorMessage: "busy" }) };
  await expect(store().deleteSnapshotLocal(failing, "1")).rejects.toThrow("busy");
  expect(ids()).toEqual(["1", "2"]);
});

test.each([
  [new LocalHttpError(504), "timeout"],
  [new LocalHttpError(404), null],
  [new Error("Failed to fetch"), "connection"],
  [new Error("odd"), null],
])("%s leaves open: %s", (error, reason) => {
  expect(snapshotRequestUnconfirmedReason(error)).toBe(reason);
});

test("a failure stays known after a success, and belongs to its account and device", () => {
  const account = vi.spyOn(tokenStorage, "getUserSub").mockReturnValue("u1");
  onTestFinished(() => account.mockRestore());
  onTestFinished(() => localStorage.clear());
  const scope = snapshotHistoryScope("MVT1");
  recordSnapshotFailure(scope, "house", { takenAt: 1, reason: "full" });
  expect(readSnapshotHistory(scope)["house"]?.latestFailure?.reason).toBe("full");
  recordSnapshotFailure(scope, "house", { takenAt: 2, reason: "busy" });
  recordSnapshotSuccess(scope, "house");
  const { latestFailed, failures } = readSnapshotHistory(scope)["house"]!;
  expect([latestFailed, failures.map(({ reason }) => reason)]).toEqual([false, ["busy", "full"]]);
  expect(readSnapshotHistory(snapshotHistoryScope("MVT2"))).toEqual({});
});
