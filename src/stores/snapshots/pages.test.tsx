import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSnapshotApi } from "#src/services/local-server/domains/snapshots.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { useSnapshotStore } from "./store.ts";

const COUNT = 5000;
const snapshot = (at: number) => ({
  id: `s${at}`,
  target_id: "t",
  path: "/House",
  tree: "s",
  type: "auto",
  taken_at: 1_700_000_000 + Math.floor(at / 2),
  size: 1,
});

test("thousands of snapshots come page by page, each once, though new ones are taken meanwhile", async () => {
  const { client, device, files } = await clientForTest();
  const state = { enabled: true, off: [], mode: "daily", payload: "", isSeeded: true };
  const snapshots = Array.from({ length: COUNT }, (_, at) => snapshot(at));
  writeFileSync(join(files, ".snapshot-list"), JSON.stringify({ ...state, snapshots }));
  const api = createSnapshotApi(client);
  const store = useSnapshotStore.getState;
  store().reset(device.sn);
  mkdirSync(join(files, "House"));
  const [house] = await api.listTargets();
  await store().loadInitialSnapshots(api);
  let pages = 1;
  while (store().snapshotsCursor) {
    if (pages % 20 === 0) {
      await api.createManualSnapshot(undefined, house!.id);
      await device.quiet();
    }
    await store().loadMoreSnapshots(api);
    pages++;
  }
  const listed = store().snapshots.map(({ id }) => id);
  expect([pages, listed.length, new Set(listed).size]).toEqual([COUNT / 50, COUNT, COUNT]);
});
