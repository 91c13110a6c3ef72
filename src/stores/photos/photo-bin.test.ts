import { expect, test } from "vitest";
import { collectPhotoRecycleIds, runPhotoRecycleAction, StaleBinError } from "./photo-bin.ts";

/** A bin of so many photos with a text after every tenth. */
function binOf(photos: number) {
  const items = Array.from({ length: photos }, (_, at) => [
    { id: `p${at}`, item_type: at % 7 ? "image" : "video" },
    ...(at % 10 ? [] : [{ id: `t${at}`, item_type: "document" }]),
  ]).flat();
  const batches: number[] = [];
  const take = (ids: readonly unknown[]) => {
    batches.push(ids.length);
    return Promise.resolve({ purged: ids.length, restored: ids.length - 1, renamed: 0, skipped: 1 });
  };
  const client = {
    listRecycleMedia: ({
      cursor = "0",
      limit = 50,
    }: { cursor?: string | undefined; limit?: number | undefined } = {}) => {
      const end = Number(cursor) + limit;
      const next_cursor = end < items.length ? String(end) : "";
      return Promise.resolve({ items: items.slice(Number(cursor), end) as never[], next_cursor });
    },
    restoreRecycle: take,
    purgeRecycle: take,
  };
  return { client, batches };
}

test("all photos of the bin are known before any is touched, other files never are, and portions are small", async () => {
  const { client, batches } = binOf(250);
  const ids = await collectPhotoRecycleIds(client, () => true);
  expect([ids.length, ids.every((id) => String(id).startsWith("p"))]).toEqual([250, true]);
  const outcome = await runPhotoRecycleAction(client, "restore", [...ids, ...ids], () => true);
  expect([batches, outcome]).toEqual([
    [100, 100, 50],
    { attempted: 250, restored: 247, renamed: 0, skipped: 3, purged: 0 },
  ]);
});

test("a device that doesn't count what it deletes has deleted all of it", async () => {
  const client = { restoreRecycle: () => expect.fail(), purgeRecycle: () => Promise.resolve({}) };
  expect(await runPhotoRecycleAction(client, "purge", ["a", "b"], () => true)).toMatchObject({ purged: 2 });
});

test("another account stops it before the next portion; a list that turns in a circle is no list", async () => {
  const { client, batches } = binOf(250);
  const ids = await collectPhotoRecycleIds(client, () => true);
  const ended = runPhotoRecycleAction(client, "purge", ids, () => batches.length < 1);
  await expect(ended).rejects.toThrow(StaleBinError);
  expect(batches).toEqual([100]);
  const circle = { listRecycleMedia: () => client.listRecycleMedia({ cursor: "50" }) };
  await expect(collectPhotoRecycleIds(circle, () => true)).rejects.toThrow();
});
