import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { FileType, type NasFileItem } from "#shared/device-files.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { until } from "#test/support/until.ts";
import { ancestorsOf, migrateSelection, type TreeSelection } from "./selection.ts";
import { useContextTreeStore } from "./store.ts";
import { applyPage, emptyTreePage, evictCollapsed, hasMore, type TreePage } from "./tree-page.ts";

const tree = () => useContextTreeStore.getState();
beforeEach(() => {
  tree().reset();
  onTestFinished(() => tree().reset());
});

const user: TreeRoot = {
  key: "user",
  kind: "user",
  path: "/user",
  label: "My files",
  readOnly: false,
  consentRequired: false,
};
const diskOf = (value: string): TreeRoot => ({
  key: "external:/disk",
  kind: "external",
  path: "/disk",
  label: value,
  readOnly: true,
  consentRequired: true,
  mediaFingerprint: { value: `uuid:${value}`, stable: true },
});
const entry = (path: string, is_dir = false): NasFileItem => ({
  path,
  filename: path.split("/").at(-1) ?? "",
  is_dir,
  size: 0,
  file_type: is_dir ? FileType.Dir : FileType.Other,
  created_at: 0,
  updated_at: 0,
});
const at = (path: string, isDir = false): TreeSelection => ({ path, isDir, rootKey: "user", item: entry(path, isDir) });

const shown = (folder: string) =>
  tree()
    .nodes.get(folder)
    ?.items.map(({ filename }) => filename);
const settled = (folder: string) => until(() => tree().nodes.get(folder)?.loading === false);

/** A device whose folder "/user/many" holds that many files, three digits each. */
async function treeForTest(count: number) {
  const home = await clientForTest();
  const folder = join(home.files, "user/many");
  await mkdir(folder, { recursive: true });
  const file = (name: string) => join(folder, name);
  await Promise.all(Array.from({ length: count }, (_, n) => writeFile(file(String(n).padStart(3, "0")), "")));
  tree().configure({ client: home.client, roots: [user], deviceSn: home.device.sn });
  return { ...home, file };
}

test("a folder ends at 10,000 entries, and an empty page isn't counted", () => {
  const rows = (from: number, count: number) =>
    Array.from({ length: count }, (_, n) => entry(`/a/${String(from + n)}`));
  let page = applyPage(emptyTreePage, 1, { content: rows(0, 9990), total: 10_050 });
  expect(hasMore(page)).toBe(true);
  page = applyPage(page, 2, { content: rows(9990, 60), total: 10_050 });
  expect([page.items.length, page.capped, hasMore(page)]).toEqual([10_000, true, false]);
  const end = applyPage({ ...emptyTreePage, nextIndex: 3 }, 3, { content: [] });
  expect([end.nextIndex, end.lastPageEmpty]).toEqual([3, true]);
});

test("the oldest folders are forgotten, but none that is looked at", () => {
  const nodes = new Map<string, TreePage>(
    Array.from({ length: 205 }, (_, n) => [`/${n}`, { ...emptyTreePage, loading: n === 1 }]),
  );
  const left = evictCollapsed(nodes, new Set(["/0"]));
  expect([...nodes.keys()].filter((path) => !left.has(path))).toEqual(["/2", "/3", "/4", "/5", "/6"]);
  expect(evictCollapsed(nodes, new Set(nodes.keys())).size).toBe(205);
});

test("what comes and goes between two pages is neither doubled nor left out", async () => {
  const { file } = await treeForTest(450);
  tree().expand("/user/many");
  await settled("/user/many");
  // One before moves all others a place down, one gone a place up.
  await writeFile(file("000a"), "");
  tree().fetchPage("/user/many", 2);
  await until(() => shown("/user/many")?.includes("000a"));
  await rm(file("001"));
  await rm(file("002"));
  tree().fetchPage("/user/many", 3);
  await until(() => shown("/user/many")?.includes("001") === false);
  const names = shown("/user/many") ?? [];
  expect(new Set(names).size).toBe(names.length);
  expect(names).toHaveLength(449);
});

test("a change on a later page is found when somebody comes back; nothing is drawn anew without one", async () => {
  const { file } = await treeForTest(450);
  tree().revealPath(at("/user/many", true));
  await settled("/user/many");
  for (const index of [2, 3]) {
    tree().fetchPage("/user/many", index);
    await settled("/user/many");
  }
  const before = tree().nodes.get("/user/many");
  await useContextTreeStore.getState().prefetch({ client: tree().client!, paths: [] });
  tree().revalidate();
  await expect.poll(() => tree().nodes.get("/user/many")).toBe(before);
  await rm(file("430"));
  await writeFile(file("430 new"), "");
  tree().revalidate();
  await until(() => shown("/user/many")?.includes("430 new"));
  expect(shown("/user/many")).toHaveLength(450);
});

test("what was deleted leaves its folder also when the device doesn't answer the first look", async () => {
  const { device, file } = await treeForTest(3);
  tree().expand("/user/many");
  await settled("/user/many");
  await rm(file("001"));
  device.fail("POST /api/v1/file/list", { status: 500 });
  tree().invalidate("/user/many");
  await until(() => shown("/user/many")?.length === 2);
  expect(shown("/user/many")).toEqual(["000", "002"]);
});

test("late answers for a folder that has gone, or for another device, are dropped", async () => {
  const { device, world, client } = await treeForTest(3);
  device.fail("POST /api/v1/file/list", { hold: "slow" });
  tree().expand("/user/many");
  await world.holds.held("slow");
  tree().removeSubtree("/user/many");
  world.holds.release("slow");
  device.fail("POST /api/v1/file/list", { hold: "slower" });
  tree().expand("/user");
  await world.holds.held("slower");
  tree().configure({ client, roots: [user], deviceSn: "OTHER" });
  world.holds.release("slower");
  await client.getFileList("/user");
  await client.getFileList("/user");
  expect([tree().nodes.size, tree().expanded]).toEqual([0, {}]);
});

test("a page that fails leaves what was loaded, and can be tried again", async () => {
  const { device } = await treeForTest(250);
  tree().expand("/user/many");
  await settled("/user/many");
  device.fail("POST /api/v1/file/list", { status: 403, json: { code: 64_003, msg: "no" } });
  tree().fetchPage("/user/many", 2);
  await until(() => tree().nodes.get("/user/many")?.error);
  expect(shown("/user/many")).toHaveLength(200);
  tree().fetchPage("/user/many", 2);
  await until(() => shown("/user/many")?.length === 250);
  expect(tree().nodes.get("/user/many")?.error).toBeNull();
});

test.each([
  ["is the same", "old", true, ["secret"]],
  ["was swapped while the device was asked", "new", true, undefined],
  ["was collapsed again meanwhile", "old", false, undefined],
])("a disk that %s", async (_, now, staysOpen, listed) => {
  const { client, files, asked } = await clientForTest();
  await mkdir(join(files, "disk"));
  await writeFile(join(files, "disk/secret"), "");
  const root = diskOf("old");
  const guard = Promise.withResolvers<boolean>();
  tree().setMediaGuard(() => guard.promise);
  tree().configure({ client, roots: [root], deviceSn: "T1" });
  tree().expand("/disk");
  expect(tree().expanded).toEqual({});
  const onVerified = vi.fn();
  tree().expand("/disk", { root, onVerified });
  if (!staysOpen) tree().collapse("/disk");
  tree().configure({ client, roots: [diskOf(now)] });
  guard.resolve(true);
  await settled("/disk");
  expect(shown("/disk")).toEqual(listed ?? []);
  expect(onVerified).toHaveBeenCalledTimes(listed ? 1 : 0);
  expect(asked()).toHaveLength(listed ? 1 : 0);
});

test("a disk whose opening was cut by another way to the device can be opened by the next press", async () => {
  const { client, files } = await clientForTest();
  await mkdir(join(files, "disk"));
  await writeFile(join(files, "disk/letter"), "");
  const root = diskOf("old");
  tree().setMediaGuard(() => new Promise(() => {}));
  tree().configure({ client, roots: [root], deviceSn: "T1" });
  tree().expand("/disk", { root, onVerified: () => {} });
  tree().configure({ client: Object.create(client) as typeof client, roots: [root], deviceSn: "T1" });
  tree().setMediaGuard(() => Promise.resolve(true));
  tree().expand("/disk", { root, onVerified: () => {} });
  await until(() => shown("/disk")?.length === 1);
});

test("checking a folder takes along what is known of it, and only whole folders stay checked", async () => {
  await treeForTest(2);
  const folder = at("/user/many", true);
  tree().revealPath(at("/user/many/000"));
  await settled("/user/many");
  const focus = tree().selected;
  const checked = () => [...tree().selection.values()].map(({ path }) => path);
  tree().startCheckingWith(folder);
  tree().collapse("/user/many");
  expect(checked()).toEqual(["/user/many", "/user/many/000", "/user/many/001"]);
  tree().setChecked(at("/user/many/001"));
  expect(checked()).toEqual(["/user/many/000"]);
  // What the rest of the page shows stays.
  expect(tree().selected).toBe(focus);
  tree().clearChecked();
  tree().select(folder);
  tree().toggleSelect(folder);
  expect(checked()).toEqual(["/user/many"]);
});

test("what was checked stays so wherever the user looks, and until it has gone", async () => {
  const { file } = await treeForTest(3);
  tree().revealPath(at("/user/many/000"));
  await settled("/user/many");
  const checked = () => [...tree().selection.values()].map(({ path }) => path);
  tree().startCheckingWith(at("/user/many/001"));
  tree().setChecked(at("/user/many/002"));
  tree().revealPath(at("/user/many/000"));
  tree().selectAndToggle(at("/user", true));
  expect([checked(), tree().selected?.path]).toEqual([["/user/many/001", "/user/many/002"], "/user"]);
  await rm(file("001"));
  tree().invalidate("/user/many");
  await until(() => shown("/user/many")?.length === 2);
  expect(checked()).toEqual(["/user/many/002"]);
});

test("what was checked stays so when something new moves it on to a page that isn't loaded", async () => {
  const { file } = await treeForTest(201);
  tree().expand("/user/many");
  await settled("/user/many");
  const last = shown("/user/many")!.at(-1)!;
  tree().startCheckingWith(at(`/user/many/${last}`));
  tree().setChecked(at("/user/many/001"));
  await rm(file("001"));
  await Promise.all(["000a", "000b"].map((name) => writeFile(file(name), "")));
  tree().invalidate("/user/many");
  await until(() => shown("/user/many")?.includes("000a"));
  expect(shown("/user/many")).not.toContain(last);
  expect([...tree().selection.values()].map(({ path }) => path)).toEqual([`/user/many/${last}`]);
});

test("the focus goes with what was renamed, and up from what was deleted", () => {
  expect(migrateSelection(at("/a/b/x.txt"), "/a/b", "/a/c")?.path).toBe("/a/c/x.txt");
  expect(migrateSelection(at("/a/b"), "/a/b", "/a/c.md")?.item?.filename).toBe("c.md");
  expect(migrateSelection(at("/a/b/x.txt"), "/a/b", null)).toMatchObject({ path: "/a", isDir: true, item: null });
  expect(migrateSelection(at("/a/bc"), "/a/b", null)).toBeNull();
  expect(ancestorsOf("/a//b/c", "/a")).toEqual(["/a", "/a/b", "/a/b/c"]);
});
