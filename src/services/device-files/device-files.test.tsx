import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { LocalTaskStatus, LocalTaskType, NasSpaceType } from "#shared/device-files.ts";
import { i18n } from "#src/i18n/content.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { clientForTest } from "#test/support/device-client.ts";
import type { LocalServerClient, NasSpace } from "../local-server/index.ts";
import {
  openExternalMediaSession,
  readExternalConsents,
  resolveExternalConsents,
  revokeExternalSessionConsents,
} from "./consents.ts";
import { compareExternalMedia, tupleFingerprint } from "./disks.ts";
import { fileOpStarted } from "./file-op-started.ts";
import { runFileOpTask } from "./file-op-task.ts";
import { isAllowed, isKeptFolder } from "./place-rights.ts";
import { readLiveExternalSpaces } from "./live-spaces.ts";
import { buildTreeRoots, fixedRootPath, findRootForPath, isFixedPath, resolvePathAccess } from "./roots.ts";

beforeEach(() => localStorage.clear());

const t = i18n.getFixedT(null, "content");
const disk = (path: string, uuid: string | undefined, storage_name: string): NasSpace => ({
  type: NasSpaceType.External,
  path,
  name: "usb",
  external: { storage_name, dev_path: `/dev${path}`, ...(uuid !== undefined && { uuid }) },
});
const spaces: NasSpace[] = [
  { type: NasSpaceType.PortableMemory, path: "/v/memory/", name: "" },
  { type: NasSpaceType.User, path: "/v", name: "Mine" },
  { type: NasSpaceType.AgentSpaceBase, path: "/v/agents", name: "" },
  { type: NasSpaceType.LocalContext, path: "relative", name: "" },
  disk("/mnt/a", "AB-12", "Holiday"),
  disk("/mnt/b", "copy", "One"),
  disk("/mnt/c", "COPY", "Two"),
];
const build = (given = spaces, more: { spacesError?: unknown; userRootFallback?: string } = {}) =>
  buildTreeRoots({ spaces: given, t, recycleSupported: true, ...more });

test("the roots stand in their sections, and two copies of a disk are told apart", () => {
  const { sections, roots } = build();
  expect(sections.map(({ id, roots: own, notes }) => [id, ...own.map(({ label }) => label), notes.length])).toEqual([
    ["agent-space", "Agents", 0],
    ["portable-memory", "Memory", 0],
    ["external", "Holiday", "One", "Two", 0],
    ["user", "Mine", 0],
    ["system", 2],
  ]);
  expect(roots.flatMap(({ mediaFingerprint }) => mediaFingerprint?.stable ?? [])).toEqual([true, false, false]);
});

test("spaces that can't be read leave the user's own files, if anybody knows where they are", () => {
  const spacesError = new Error("away");
  expect(build([], { spacesError })).toMatchObject({ sections: [], spacesError });
  const { sections, userRoot } = build([], { spacesError, userRootFallback: "/v" });
  expect([sections.map(({ id }) => id), userRoot?.path]).toEqual([["user", "system"], "/v"]);
  // What was known still holds.
  expect(build(spaces, { spacesError })).not.toHaveProperty("spacesError");
});

test.each([
  ["/v/x///", "/v/x"],
  ["/a//b", "/a//b"],
  ["//", undefined],
  ["a", undefined],
  ["/a/../b", undefined],
  ["/a\\b", undefined],
  ["/a\tb", undefined],
])("%j as a root of the device's own: %j", (path, read) => expect(fixedRootPath(path)).toBe(read));

test("the innermost root says what may be done", () => {
  const { roots } = build();
  expect(findRootForPath(roots, "/v/agents/main/x")?.kind).toBe("agent-space");
  const fixed = ["/v", "/v/agents/", "/v/agents/main/", "/v/agents/main/x", "/v/agentsx", "/v/memory"];
  expect(fixed.map((path) => isFixedPath(roots, path))).toEqual([false, true, true, false, false, true]);
  const may = (path: string) => {
    const { readOnly, deleteLocked, readable } = resolvePathAccess(roots, path);
    return { readOnly, deleteLocked, readable };
  };
  expect(may("/v/a")).toEqual({ readOnly: false, deleteLocked: false, readable: true });
  expect(may("/v/memory/a")).toEqual({ readOnly: true, deleteLocked: false, readable: true });
  // Whatever was put beside the agents' homes could never be renamed, moved or deleted.
  expect([may("/v/agents/").readOnly, may("/v/agents/main").readOnly]).toEqual([true, false]);
  expect(["/v/agents/", "/v/agents/main", "/v"].map((path) => isAllowed("put", path, spaces))).toEqual([
    false,
    true,
    true,
  ]);
  expect(may("/mnt/a/x")).toEqual({ readOnly: true, deleteLocked: true, readable: false });
  expect(may("/elsewhere")).toEqual({ readOnly: true, deleteLocked: true, readable: false });
});

test.each([
  ["/v", true],
  ["/", true],
  ["/mnt", true],
  ["/v/agents/main", true],
  ["/v/agents/main/x", false],
  ["/v/a", false],
])("%s holds a whole space: %s", (path, isKept) => expect(isKeptFolder(path, spaces)).toBe(isKept));

test("an opened disk is open again only while it is the same one at the same place", () => {
  const opened = (given: NasSpace[]) =>
    Object.keys(resolveExternalConsents("T1", readExternalConsents("T1"), build(given).roots));
  expect(opened(spaces)).toEqual([]);
  for (const { path, mediaFingerprint: fingerprint } of build().roots)
    if (fingerprint) openExternalMediaSession({ deviceSn: "t1", path, fingerprint });
  expect(opened(spaces)).toEqual(["/mnt/a", "/mnt/b", "/mnt/c"]);
  // Nobody has watched the disks for a while.
  revokeExternalSessionConsents("T1");
  expect(opened(spaces)).toEqual(["/mnt/a"]);
  expect(opened([disk("/mnt/a", "other", "Holiday")])).toEqual([]);
  expect(opened([disk("/mnt/z", "AB-12", "Holiday")])).toEqual([]);
});

test("a disk that was swapped or pulled is noticed", () => {
  const [root] = build([disk("/mnt/a", "AB-12", "Holiday")]).roots;
  const verdict = (...now: NasSpace[]) => compareExternalMedia(root!, now).verdict;
  expect(verdict(disk("/mnt/a", "ab-12", "Renamed"))).toBe("ok");
  expect(verdict(disk("/mnt/a", "cd-34", "Holiday"))).toBe("changed");
  expect(verdict(disk("/mnt/b", "ab-12", "Holiday"))).toBe("gone");
  expect(tupleFingerprint(undefined).value).toBe("|||");
});

test("checks that come close together ask the device once", async () => {
  const getNasSpaces = vi.fn(() => Promise.resolve({ spaces }));
  const client = { getNasSpaces };
  await Promise.all([readLiveExternalSpaces(client), readLiveExternalSpaces(client)]);
  await readLiveExternalSpaces(client);
  expect(getNasSpaces).toHaveBeenCalledOnce();
  await readLiveExternalSpaces(client, Date.now() + 1000);
  expect(getNasSpaces).toHaveBeenCalledTimes(2);
});

const workOf = (client: LocalServerClient) => ({ now: () => client, isOver: () => false });

test("a move whose answer is lost is found again, and runs once", async () => {
  const { client, device, asked } = await clientForTest();
  await client.uploadFile("/from", new File(["one"], "a.txt"));
  await client.createFolder("/", "to");
  device.fail("POST /api/v1/file/tasks", "lost-answer");
  const display = { name: "a.txt", type: "document" };
  const onSettled = vi.fn();
  expect(await runFileOpTask(workOf(client), LocalTaskType.Move, ["/from/a.txt"], "/to", display, { onSettled })).toBe(
    true,
  );
  expect(onSettled).toHaveBeenCalledWith("done", []);
  expect(asked().filter((request) => request === "POST /api/v1/file/tasks")).toHaveLength(1);
  expect((await client.getFileList("/to")).content.map(({ filename }) => filename)).toEqual(["a.txt"]);
});

test("who pastes again before the device has begun means the same, and afterwards another copy", async () => {
  const { client, device, world } = await clientForTest();
  await client.uploadFile("/from", new File(["one"], "a.txt"));
  await client.createFolder("/", "to");
  const begun: string[] = [];
  onTestFinished(fileOpStarted.add((sn) => begun.push(sn)));
  const copy = () =>
    runFileOpTask(workOf(client), LocalTaskType.Copy, ["/from/a.txt"], "/to", { name: "a.txt", type: "document" });
  const copies = async () => (await client.getFileList("/to")).content.length;
  device.fail("POST /api/v1/file/tasks", { hold: "asked" });
  const first = copy();
  await world.holds.held("asked");
  const second = copy();
  world.holds.release("asked");
  expect([await first, await second, await copies(), begun]).toEqual([true, true, 1, [client.deviceSn]]);
  expect([await copy(), await copies()]).toEqual([true, 2]);
});

test("a copy that doesn't fit on the device says so", async () => {
  const { client, answer } = await clientForTest();
  const told: string[] = [];
  onTestFinished(showNoticesWith({ info: () => {}, warning: () => {}, error: (text) => told.push(text) }));
  answer("POST /api/v1/file/tasks", { id: 1, status: LocalTaskStatus.Fail, error_code: 62_028 });
  const display = { name: "a.txt", type: "document" };
  expect(await runFileOpTask(workOf(client), LocalTaskType.Copy, ["/from/a.txt"], "/to", display)).toBe(false);
  expect(told).toEqual(["There isn’t enough space on your device."]);
});

test("more than a device takes at once moves in several tasks, and what is left of it is counted", async () => {
  const { client, answer, asked } = await clientForTest();
  const paths = Array.from({ length: 20_001 }, (_, at) => `/from/${at}`);
  answer("POST /api/v1/file/tasks", { id: 1, status: LocalTaskStatus.Finish });
  answer("POST /api/v1/file/tasks", { id: 2, status: LocalTaskStatus.Fail });
  const told: string[] = [];
  onTestFinished(showNoticesWith({ info: () => {}, warning: () => {}, error: (text) => told.push(text) }));
  const onSettled = vi.fn();
  const display = { name: "20001 items", type: "other" };
  await runFileOpTask(workOf(client), LocalTaskType.Move, paths, "/to", display, { onSettled });
  expect(asked().filter((request) => request === "POST /api/v1/file/tasks")).toHaveLength(2);
  expect(onSettled).toHaveBeenCalledWith("failed", paths.slice(10_000));
  expect(told).toEqual(["Couldn’t finish this with \u206810,001 items\u2069."]);
});

test("the user's whole space can't be moved, whoever asks", async () => {
  const { client, asked, answer } = await clientForTest();
  answer("GET /api/v1/file/spaces", { spaces });
  const told: string[] = [];
  const hide = showNoticesWith({ info: () => {}, warning: () => {}, error: (text) => told.push(text) });
  try {
    const display = { name: "Mine", type: "other" };
    expect(await runFileOpTask(workOf(client), LocalTaskType.Move, ["/v/"], "/to", display)).toBe(false);
  } finally {
    hide();
  }
  expect(told).toEqual(["This folder belongs to your device and stays where it is."]);
  expect(asked()).toEqual(["GET /api/v1/file/spaces?include_portable_memory=1"]);
});
