import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { NasFileItem } from "#shared/device-files.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { connectAnew, endConnection } from "#test/support/reconnect.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../connection/index.ts";
import type { CenterTask } from "../task-center/index.ts";
import { useFileClipboardStore } from "./clipboard.ts";
import { useDeleteChooserStore } from "./delete-chooser.ts";
import { useDeleteProgressStore } from "./delete-progress.ts";
import { runDeleteWithPolicy, runStreamDelete, tidyAfterDeletion } from "./deletion.ts";
import { tasksOf } from "./desktop-uploads.ts";
import { pasteClipboardInto } from "./file-operations.ts";
import { resolveFileConflictPolicy, useFileConflictChooserStore } from "./name-conflicts.ts";
import { bringFile, uploadBrowserFiles } from "./page-uploads.ts";
import { planPaste } from "./paste-plan.ts";

const item = (path: string, is_dir = false) => ({ path, is_dir, filename: path.split("/").at(-1) }) as NasFileItem;

test.each([
  ["copy", [item("/a", true)], "/a/b", "reject-into-self"],
  ["copy", [item("/a", true)], "/ab", "op"],
  ["copy", [item("/a")], "/a", "op"],
  ["move", [item("/x/1"), item("/x/2")], "/x/", "noop-same-dir"],
  ["move", [item("/x/1"), item("/y/2")], "/x", "op"],
  ["copy", [item("/x/1")], "/x", "op"],
] as const)("to %s %j into %s: %s", (mode, items, target, kind) =>
  expect(planPaste({ mode, items }, target).kind).toBe(kind),
);

test("files that were copied on one device aren't pasted on another, whatever page shows them", () => {
  const { setClipboard, dropItemsUnder } = useFileClipboardStore.getState();
  const connect = (targetSn: string | null) => useConnectionStore.setState({ targetSn });
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  const paths = () => useFileClipboardStore.getState().clipboard?.items.map(({ path }) => path);
  connect("A1");
  setClipboard({ mode: "copy", items: [item("/a/1"), item("/ab/2")] });
  connect(null);
  connect("a1");
  dropItemsUnder("/a");
  expect(paths()).toEqual(["/ab/2"]);
  connect(null);
  connect("B2");
  expect(paths()).toBeUndefined();
});

/** Answers the next question, and tells which names it had. */
function answering(answer: "keep_both" | "overwrite" | "skip" | null) {
  const names: string[] = [];
  const detach = useFileConflictChooserStore.getState().attach();
  const end = useFileConflictChooserStore.subscribe(({ requests: [first], settle }) => {
    if (!first) return;
    names.push(...first.names);
    settle(first.id, answer);
  });
  onTestFinished(() => {
    end();
    detach();
  });
  return names;
}

test.each([
  ["keep_both", ["keep_both", "keep_both", "keep_both", "keep_both", "keep_both", "keep_both"]],
  // Neither a folder, nor the first of two files with one name, nor what wasn't asked about is replaced.
  ["overwrite", ["overwrite", "keep_both", "keep_both", "keep_both", "keep_both", "overwrite"]],
  // A folder that is there gets the files that it lacks.
  ["skip", [undefined, undefined, "keep_both", "keep_both", undefined, "skip"]],
  [null, null],
] as const)("names that are taken, answered with %s", async (answer, policies) => {
  const { client, files } = await clientForTest();
  for (const name of ["folder", "trip"]) await mkdir(join(files, "to", name), { recursive: true });
  await writeFile(join(files, "to/taken"), "");
  const asked = answering(answer);
  const names = ["taken", "folder", "free", "twice", "twice", "trip"];
  const entries = names.map((name) => ({ name, isDirectory: name === "trip" }));
  expect(await resolveFileConflictPolicy(client, "/to/", entries)).toEqual(policies);
  expect(asked).toEqual(["taken", "folder", "twice", "trip"]);
});

test("a name as a Mac writes it is the one that was typed on another computer", async () => {
  const { client, files } = await clientForTest();
  await mkdir(join(files, "to"));
  await writeFile(join(files, "to/Caf\u00e9.txt"), "old");
  const asked = answering("overwrite");
  expect(await uploadBrowserFiles(client, "/to", [new File(["new"], "Cafe\u0301.txt")])).toBe(true);
  expect(asked).toEqual(["Caf\u00e9.txt"]);
  expect(await readdir(join(files, "to"))).toEqual(["Caf\u00e9.txt"]);
  expect(await readFile(join(files, "to/Caf\u00e9.txt"), "utf8")).toBe("new");
});

test("without a dialog that could ask, nothing is done and nobody waits", async () => {
  const { client } = await clientForTest();
  const twice = [{ name: "a" }, { name: "a" }];
  expect(await resolveFileConflictPolicy(client, "/", twice)).toBeNull();
  expect(await resolveFileConflictPolicy(client, "/", [{ name: "a" }])).toEqual(["keep_both"]);
});

test("a device that can't be asked isn't taken for one without such a file", async () => {
  const { client, device } = await clientForTest();
  device.fail("POST /api/v1/file/detail", { status: 403, json: { code: 64_003, msg: "no" } });
  await expect(resolveFileConflictPolicy(client, "/", [{ name: "a" }])).rejects.toMatchObject({ code: 64_003 });
});

const told: string[] = [];
beforeEach(() => {
  told.length = 0;
  const tell = (text: string) => told.push(text);
  const dismiss = (id: string) => told.push(`${id} is over`);
  onTestFinished(showNoticesWith({ success: tell, info: tell, warning: tell, error: tell, dismiss }));
});

test("names of many files are looked up in a few requests, and the same choice comes once however often it is made", async () => {
  const { client, device, world, files, asked } = await clientForTest();
  await mkdir(join(files, "to"));
  const names = Array.from({ length: 600 }, (_, at) => `${at}.txt`);
  await Promise.all(names.map((name) => writeFile(join(files, "to", name), "")));
  const answered = answering("skip");
  expect(
    await resolveFileConflictPolicy(
      client,
      "/to",
      [...names, "new"].map((name) => ({ name })),
    ),
  ).toHaveLength(601);
  expect([answered.length, asked().length]).toEqual([600, 2]);

  device.fail("POST /api/v1/file/list", { hold: "looking" });
  const chosen = [...names.slice(0, 9), "new"].map((name) => new File(["new"], name));
  const first = uploadBrowserFiles(client, "/to", chosen);
  await world.holds.held("looking");
  expect(await uploadBrowserFiles(client, "/to", chosen)).toBe(false);
  await until(() => told.includes("Getting your files ready to upload…"));
  world.holds.release("looking");
  expect(await first).toBe(true);
  expect([told.at(-1), (await readdir(join(files, "to"))).length]).toEqual(["preparing-uploads is over", 601]);
});

test("who adds thousands of photos hears how many were left out, and of the first ones which", () => {
  const task = { id: "1" } as CenterTask;
  const leftOut = ["a.jpg", "b.jpg", "c.jpg", "d.jpg"];
  expect(tasksOf([{ task, leftOut }])).toEqual([task]);
  expect(tasksOf([{ task: undefined, leftOut }])).toEqual([]);
  expect(told).toEqual([
    "4 files left out that aren’t readable photos or videos: a.jpg, b.jpg, c.jpg, …",
    "Only photos and videos can be added here",
  ]);
});

test("an upload that waits for its device ends when it is called off", async () => {
  const { client, device } = await clientForTest();
  useConnectionStore.setState({ phase: "reconnecting", targetSn: client.deviceSn });
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  device.fail("POST /api/v1/file/upload", "reset");
  const stop = new AbortController();
  const sent = bringFile(client, "/to", new File(["a"], "a.txt"), { signal: stop.signal });
  const ended = expect(sent).rejects.toThrow();
  await until(() => told.length > 0);
  stop.abort();
  await ended;
});

test("what a change of the network cuts arrives by itself, although the connection never counted as lost", async () => {
  const { client, device, files } = await clientForTest();
  connectAnew(client);
  onTestFinished(endConnection);
  device.fail("POST /api/v1/file/upload", "reset");
  device.fail("GET /health", "reset");
  const chosen = ["a", "b"].map((name) => new File([name], name));
  expect(await uploadBrowserFiles(client, "/to", chosen)).toBe(true);
  expect(await readdir(join(files, "to"))).toEqual(["a", "b"]);
  expect(told).toEqual(["Continues as soon as your device answers"]);
});

test("a file of the same length that was there before isn't taken for one whose answer got lost", async () => {
  const { client, device, files } = await clientForTest();
  connectAnew(client);
  onTestFinished(endConnection);
  await mkdir(join(files, "to"));
  await writeFile(join(files, "to/a"), "old");
  device.fail("POST /api/v1/file/upload", "reset");
  await expect(bringFile(client, "/to", new File(["new"], "a"), {})).rejects.toThrow();
  expect(await readFile(join(files, "to/a"), "utf8")).toBe("old");
});

test("what was cut has moved, and is nowhere else, though the connection began anew meanwhile", async () => {
  const { client, device, world, files } = await clientForTest();
  connectAnew(client);
  onTestFinished(endConnection);
  for (const folder of ["from", "to"]) await mkdir(join(files, folder));
  await writeFile(join(files, "from/a"), "");
  useFileClipboardStore.getState().setClipboard({ mode: "move", items: [item("/from/a")] });
  device.fail("POST /api/v1/file/tasks", { hold: "moving" });
  const pasted = pasteClipboardInto(client, "/to");
  await world.holds.held("moving");
  connectAnew(client);
  world.holds.release("moving");
  expect(await pasted).toMatchObject({ ok: true, isWhole: true });
  expect([useFileClipboardStore.getState().clipboard, told]).toEqual([null, []]);
});

test("files that weren't deleted are told, and others are none the worse", async () => {
  const { client, files } = await clientForTest();
  await mkdir(join(files, "user/a"), { recursive: true });
  for (const name of ["a/1", "a/2", "3"]) await writeFile(join(files, "user", name), "");
  const seen: unknown[] = [];
  onTestFinished(
    useDeleteProgressStore.subscribe(({ layers: [layer] }) => {
      if (layer) seen.push([layer.scanned?.files, layer.deletedFiles, layer.currentPath]);
    }),
  );
  expect(await runStreamDelete(client, ["/user/a", "/user/gone"])).toMatchObject({
    result: { deleted_files: 2, skipped_files: 1 },
  });
  expect(told).toEqual(["1 file couldn’t be deleted. Deleted: 2."]);
  expect(await readdir(join(files, "user"))).toEqual(["3"]);
  expect(useDeleteProgressStore.getState().layers).toEqual([]);
  expect(seen).toContainEqual([2, 2, "/user/a"]);
});

test("only what is surely gone is taken from the places that refer to it", async () => {
  const { client, files } = await chatForTest();
  await mkdir(join(files, "user"));
  for (const name of ["1", "2"]) await writeFile(join(files, "user", name), "");
  const tidied = vi.fn<Parameters<typeof tidyAfterDeletion>[0]>();
  onTestFinished(tidyAfterDeletion(tidied));
  await runStreamDelete(client, ["/user/1", "/user/gone"]);
  expect(tidied).not.toHaveBeenCalled();
  await runStreamDelete(client, ["/user/2"]);
  expect(tidied).toHaveBeenCalledOnce();
});

test("of a long choice nothing is forgotten: what a failure has left is counted, and can be deleted next", async () => {
  const { client, device, files } = await chatForTest();
  await mkdir(join(files, "user"));
  const names = Array.from({ length: 1002 }, (_, at) => `${at}`);
  await Promise.all(names.map((name) => writeFile(join(files, "user", name), "")));
  const refuse = () => device.fail("DELETE /api/v1/file/delete", { status: 403, json: { code: 64_003, msg: "no" } });
  // The first portion is gone by then.
  const end = tidyAfterDeletion(refuse);
  // On a slow computer the failure stands until somebody closes it.
  onTestFinished(() => useDeleteProgressStore.setState({ layers: [] }));
  const outcome = await runStreamDelete(
    client,
    names.map((name) => `/user/${name}`),
  );
  end();
  expect(outcome).toMatchObject({ status: "error", left: ["/user/1000", "/user/1001"] });
  expect((await readdir(join(files, "user"))).toSorted()).toEqual(["1000", "1001"]);
  await runStreamDelete(client, outcome.status === "error" ? outcome.left : []);
  expect(await readdir(join(files, "user"))).toEqual([]);
});

test("each delete has its own progress and is stopped by itself", async () => {
  const { client, device, world, files } = await clientForTest();
  await mkdir(join(files, "user"));
  for (const name of ["1", "2"]) await writeFile(join(files, "user", name), "");
  device.fail("DELETE /api/v1/file/delete", { hold: "first" });
  const first = runStreamDelete(client, ["/user/1"]);
  await world.holds.held("first");
  await until(() => useDeleteProgressStore.getState().layers[0]?.isShown);
  await runStreamDelete(client, ["/user/2"]);
  expect(useDeleteProgressStore.getState().layers).toHaveLength(1);
  useDeleteProgressStore.getState().layers[0]?.cancel();
  expect(await first).toEqual({ status: "cancelled", left: [] });
  expect(useDeleteProgressStore.getState().layers).toEqual([]);
  world.holds.release("first");
});

test("who presses Delete again while the device is at it is asked only about what else is chosen", async () => {
  const { client, device, files, world } = await clientForTest();
  await mkdir(join(files, "user"));
  for (const name of ["1", "2"]) await writeFile(join(files, "user", name), "");
  device.fail("DELETE /api/v1/file/delete", { hold: "deleting" });
  const first = runStreamDelete(client, ["/user/1"]);
  await world.holds.held("deleting");
  const { dismiss } = useDeleteChooserStore.getState();
  onTestFinished(dismiss);
  const settled = Promise.withResolvers<readonly string[]>();
  const asked = (...paths: string[]) => {
    dismiss();
    runDeleteWithPolicy(client, paths, { onSettled: (_, deleted) => settled.resolve(deleted) });
    return useDeleteChooserStore.getState().request?.count;
  };
  expect([asked("/user/1"), asked("/user/1", "/user/2")]).toEqual([undefined, 1]);
  useDeleteChooserStore.getState().request?.onTrash();
  // The first may still stay, if the device refuses it.
  expect(await settled.promise).toEqual(["/user/2"]);
  world.holds.release("deleting");
  await first;
  expect(asked("/user/1")).toBe(1);
});

test("what was cut moves once, also for whoever pastes it again before the device is done", async () => {
  const { client, files } = await clientForTest();
  for (const folder of ["from", "to"]) await mkdir(join(files, "data/user", folder), { recursive: true });
  await writeFile(join(files, "data/user/from/a.txt"), "a");
  const { setClipboard } = useFileClipboardStore.getState();
  onTestFinished(() => setClipboard(null));
  setClipboard({ mode: "move", items: [item("/data/user/from/a.txt")] });
  const paste = () => pasteClipboardInto(client, "/data/user/to");
  const [first, second] = await Promise.all([paste(), paste()]);
  expect([first, second.kind, told]).toMatchObject([{ kind: "done", ok: true }, "noop", []]);
  expect(await readdir(join(files, "data/user/to"))).toEqual(["a.txt"]);
});
