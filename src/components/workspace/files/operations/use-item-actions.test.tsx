import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { LocalTaskStatus, type NasFileItem } from "#shared/device-files.ts";
import { randomFrom } from "#shared/random.ts";
import { i18n } from "#src/i18n/content.ts";
import { buildTreeRoots } from "#src/services/device-files/roots.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";
import { useDeleteChooserStore } from "#src/stores/device-files/delete-chooser.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { until } from "#test/support/until.ts";
import { useContextItemActions } from "./use-item-actions.ts";

const tree = () => useContextTreeStore.getState();

/** A device with a disk, two folders of the user, and the actions of its library. */
async function libraryForTest() {
  const { client, files, answer } = await clientForTest();
  const held = ["mnt/Stick/1.txt", "mnt/Stick/Trip/2.txt", "data/user/A/3.txt", "data/user/B/4.txt"];
  for (const path of held) {
    await mkdir(dirname(join(files, path)), { recursive: true });
    await writeFile(join(files, path), path);
  }
  const { spaces } = await client.getNasSpaces({ includePortableMemory: true });
  const { roots } = buildTreeRoots({ spaces, t: i18n.getFixedT(null, "content"), recycleSupported: true });
  tree().configure({ client, roots, deviceSn: client.deviceSn });
  tree().setConsented({ "/mnt/Stick": true });
  onTestFinished(() => tree().reset());
  const { result } = renderHook(() =>
    useContextItemActions({
      client,
      ensureFresh: async () => true,
      onMutated: (dirs) => dirs.forEach(tree().invalidate),
      onRenamed: () => {},
    }),
  );
  const below = async (folder: string) => {
    const all = await readdir(join(files, folder), { withFileTypes: true, recursive: true });
    const own = all.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
    return own.map((path) => path.slice(files.length).replaceAll("\\", "/")).toSorted();
  };
  return { files, below, answer, actions: () => result.current };
}

const entry = (path: string): NasFileItem => ({
  path,
  filename: path.slice(path.lastIndexOf("/") + 1),
  is_dir: !path.includes("."),
  size: 0,
  file_type: 10,
  created_at: 0,
  updated_at: 0,
});

/** Whatever is asked, the answer is the worst one. */
const deleteAtOnce = () => onTestFinished(useDeleteChooserStore.subscribe(({ request }) => request?.onDelete()));

test("nothing leaves a place that can only be read, by whichever way somebody tries", async () => {
  const { files, below, actions } = await libraryForTest();
  const random = randomFrom(7);
  const pick = <T,>(from: readonly T[]): T => from[random(from.length)]!;
  deleteAtOnce();
  const onDisk = ["/mnt/Stick/1.txt", "/mnt/Stick/Trip", "/mnt/Stick/Trip/2.txt"];
  const ways = {
    drag: (items: NasFileItem[], to: string) => actions().drop(items, to),
    menu: (items: NasFileItem[], to: string) => actions().move(items, to),
    paste: async (items: NasFileItem[], to: string) => {
      actions().cut(items);
      await actions().paste(to);
    },
    delete: async (items: NasFileItem[]) => actions().requestDelete(items),
  };
  const before = await below("mnt/Stick");
  for (let step = 0; step < 12; step++) {
    const mine = await below("data/user");
    const items = [pick(onDisk), ...(random(2) ? [pick(mine)] : [])].map(entry);
    await ways[pick(["drag", "menu", "paste", "delete"] as const)](items, pick(["/data/user/A", "/data/user/B"]));
    expect(await below("mnt/Stick")).toEqual(before);
  }
  useFileClipboardStore.getState().setClipboard(null);

  // Dropped elsewhere it is a copy, and with it all that was dragged together.
  await actions().drop([entry("/mnt/Stick/1.txt"), entry("/data/user/B/4.txt")], "/data/user");
  expect(await readFile(join(files, "data/user/1.txt"), "utf8")).toBe("mnt/Stick/1.txt");
  expect(await below("data/user")).toEqual(expect.arrayContaining(["/data/user/4.txt", "/data/user/B/4.txt"]));
  // From a place of one's own it moves.
  await actions().drop([entry("/data/user/4.txt")], "/data/user/A");
  expect(await below("data/user")).not.toContain("/data/user/4.txt");
});

test.each(["delete", "move"] as const)("after a %s nothing is chosen that the user hasn't chosen", async (way) => {
  const { files, below, actions } = await libraryForTest();
  deleteAtOnce();
  await writeFile(join(files, "data/user/A/read.txt"), "");
  const at = (path: string) => ({ path, isDir: false, rootKey: "user", item: entry(path) });
  const chosen = ["/data/user/A/read.txt", "/data/user/A/3.txt"];
  tree().revealPath(at("/data/user/A/read.txt"));
  tree().startCheckingWith(at("/data/user/A/read.txt"));
  tree().setChecked(at("/data/user/A/3.txt"));
  if (way === "delete") actions().requestDelete(chosen.map(entry));
  else await actions().move(chosen.map(entry), "/data/user/B");
  await until(() => !tree().checkboxes);
  expect(await below("data/user/A")).toEqual([]);
  expect([tree().selected?.path, tree().selection.size]).toEqual(["/data/user/A", 0]);
});

test("what the device has left where it was when others were moved stays chosen", async () => {
  const { answer, actions } = await libraryForTest();
  const item = entry("/data/user/A/3.txt");
  tree().startCheckingWith({ path: item.path, isDir: false, rootKey: "user", item });
  answer("POST /api/v1/file/tasks", { id: 1, status: LocalTaskStatus.FinishJump });
  await actions().move([item], "/data/user/B");
  expect(tree().selection.size).toBe(1);
});
