import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdtempSync } from "node:fs";
import { appendFile, cp, mkdir, readdir, readFile, rm, stat, symlink, utimes, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { SidecarManager } from "#main/transfer-tasks/sidecar-manager.ts";
import { sidecarProgram } from "#main/transfer-tasks/sidecar-program.ts";
import { SAME_NAME_MODES } from "#shared/device-files.ts";
import type { SidecarFileRow, SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import type { DeviceFault } from "#sim/device/faults.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { sidecarWith } from "#test/support/sidecar-with.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { transferHome } from "#test/support/transfer-home.ts";
import { playCancels } from "#test/transfers/cancels.ts";

const MEGABYTE = 1024 * 1024;
const LONG_AGO = 1_000_000_000;
const UPLOAD = "POST /api/v1/file/upload";
const VIEW = "GET /api/v1/file/view";
const { keep_both, overwrite, skip } = SAME_NAME_MODES;
/** What a hotel's network answers until somebody has accepted its terms. */
const WELCOME = { status: 200, headers: { "content-type": "text/html" }, bytes: "<h1>Welcome</h1>" };

/** Ends the process as a crash would. */
async function killSidecar(manager: SidecarManager): Promise<void> {
  const exited = new Promise<void>((resolve) => (manager.hooks.onExited = resolve));
  process.kill(manager.running!.pid, "SIGKILL");
  await exited;
  await manager.start();
}

test("files and folders go to the device and come back as they were", async () => {
  const { here, there, world, enqueue, ended } = await transferHome();
  // It says null for what an empty folder holds.
  world.otherForms = true;
  const content: Record<string, Buffer> = {
    "empty.txt": Buffer.alloc(0),
    "图片/夏天 é.jpg": randomBytes(70_000),
    "deep/er/big.bin": randomBytes(40 * MEGABYTE),
  };
  for (const [name, bytes] of Object.entries(content)) {
    await mkdir(join(here, "all", name, ".."), { recursive: true });
    await writeFile(join(here, "all", name), bytes);
    await utimes(join(here, "all", name), LONG_AGO, LONG_AGO);
  }
  await mkdir(join(here, "all/nothing"));
  // Few users of Windows may make links.
  const links = process.platform === "win32" ? [] : ["elsewhere"];
  for (const name of links) await symlink("/etc", join(here, "all", name));
  const up = await ended(await enqueue("upload.enqueue", { targetPath: "/in", sources: [join(here, "all")] }));
  expect(up).toMatchObject({
    status: "finish",
    name: "all",
    fileCount: 3,
    skipCount: 0,
    account: { wanted: 3, arrived: 3, links: links.length, linkNames: links.map((name) => `all/${name}`) },
  });
  const expectWhole = async (folder: string) => {
    for (const [name, bytes] of Object.entries(content))
      expect((await readFile(join(folder, name))).equals(bytes)).toBe(true);
    expect((await readdir(folder)).toSorted()).toEqual(["deep", "empty.txt", "nothing", "图片"]);
  };
  await expectWhole(join(there, "in/all"));
  // Files and photos stand under the day on which they were made, not under that of the move.
  const changedIn = (folder: string) =>
    Promise.all(Object.keys(content).map(async (name) => (await stat(join(folder, name))).mtimeMs / 1000));
  expect(await changedIn(join(there, "in/all"))).toEqual([LONG_AGO, LONG_AGO, LONG_AGO]);

  const back = join(here, "back");
  await mkdir(back);
  const sources = [{ path: "/in/all", isDirectory: true }];
  const down = await ended(await enqueue("download.enqueue", { localDir: back, sources }));
  expect(down).toMatchObject({ status: "finish", fileCount: 3 });
  await expectWhole(join(back, "all"));
  expect(await changedIn(join(back, "all"))).toEqual([LONG_AGO, LONG_AGO, LONG_AGO]);
});

test.each<[string, DeviceFault]>([
  ["before anything ran", "reset"],
  ["after its answer was lost", "lost-answer"],
  ["in the middle of a piece", { cutIntakeAfter: 5 * MEGABYTE }],
  ["by a device that restarts", { status: 503 }],
  ["by the page of a hotel", WELCOME],
])("an upload that is cut %s arrives whole and once", async (_, fault) => {
  const { here, there, device, enqueue, ended } = await transferHome();
  const bytes = randomBytes(40 * MEGABYTE);
  await writeFile(join(here, "a.bin"), bytes);
  device.room = 100 * MEGABYTE;
  // Both pieces meet it.
  device.fail(UPLOAD, fault);
  device.fail(UPLOAD, fault);
  const { status } = await ended(
    await enqueue("upload.enqueue", { targetPath: "/in", sources: [join(here, "a.bin")] }),
  );
  expect([status, await readdir(join(there, "in"))]).toEqual(["finish", ["a.bin"]]);
  expect((await readFile(join(there, "in/a.bin"))).equals(bytes)).toBe(true);
  // No byte was stored twice.
  expect(device.room).toBe(60 * MEGABYTE);
});

test("a proxy that hands on whole requests alone, and ends long ones, only makes an upload slower", async () => {
  const { here, there, device, bound, enqueue, ended } = await transferHome();
  const { route } = bound;
  const handOn = async (asked: IncomingMessage, response: ServerResponse) => {
    const body: Buffer[] = [];
    let length = 0;
    for await (const bytes of asked as AsyncIterable<Buffer>) {
      body.push(bytes);
      length += bytes.length;
      // As much as a slow line takes in a minute.
      if (length > 3 * MEGABYTE) return response.destroy();
    }
    const headers = { authorization: asked.headers.authorization ?? "" };
    const posted = asked.method === "POST" && { body: Buffer.concat(body) };
    const answer = await fetch(route.origin + asked.url, { method: asked.method ?? "", headers, ...posted });
    return response.writeHead(answer.status).end(await answer.text());
  };
  const proxy = createServer((asked, response) => void handOn(asked, response).catch(() => response.destroy()));
  proxy.on("clientError", (_, socket) => socket.destroy());
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void proxy.close());
  const bytes = randomBytes(12 * MEGABYTE);
  await writeFile(join(here, "a.bin"), bytes);
  device.room = 100 * MEGABYTE;
  const origin = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const sources = [join(here, "a.bin")];
  const id = await enqueue("upload.enqueue", { targetPath: "/in", sources, route: { ...route, origin } });
  expect(await ended(id)).toMatchObject({ status: "finish" });
  expect((await readFile(join(there, "in/a.bin"))).equals(bytes)).toBe(true);
  expect(device.room).toBe(88 * MEGABYTE);
});

test("a killed process goes on where it was, on both ways", async () => {
  const { here, there, device, world, manager, bound, enqueue, until: seen, ended } = await transferHome();
  const bytes = randomBytes(80 * MEGABYTE);
  await writeFile(join(here, "a.bin"), bytes);
  device.room = 1000 * MEGABYTE;
  device.fail(UPLOAD, { cutIntakeAfter: 32 * MEGABYTE });
  device.fail(UPLOAD, { hold: "second" });
  const id = await enqueue("upload.enqueue", { targetPath: "/in", sources: [join(here, "a.bin")] });
  await world.holds.held("second");
  await killSidecar(manager);
  world.holds.release("second");
  const { tasks } = (await manager.call("task.list")) as { tasks: { id: string; status: string }[] };
  expect(tasks).toMatchObject([{ id, status: "pause" }]);
  await manager.call("task.resume", { taskId: id, ...bound });
  expect(await ended(id)).toMatchObject({ status: "finish" });
  expect((await readFile(join(there, "in/a.bin"))).equals(bytes)).toBe(true);
  expect(1000 * MEGABYTE - device.room).toBeLessThanOrEqual(112 * MEGABYTE);

  const back = join(here, "back");
  await mkdir(back);
  device.fail(VIEW, { silentAfter: 70 * MEGABYTE });
  const down = await enqueue("download.enqueue", { localDir: back, sources: [{ path: "/in/a.bin" }] });
  await seen(down, ({ completeSize }) => completeSize >= 69 * MEGABYTE);
  // The part has no name that anybody takes for the file's.
  expect((await readdir(back)).every((name) => name.endsWith(".part"))).toBe(true);
  await killSidecar(manager);
  await manager.call("task.resume", { taskId: down, ...bound });
  expect(await ended(down)).toMatchObject({ status: "finish" });
  expect(await readdir(back)).toEqual(["a.bin"]);
  expect((await readFile(join(back, "a.bin"))).equals(bytes)).toBe(true);
  const last = world.journal.entries.findLast(({ path }) => path === "/api/v1/file/view");
  expect(last?.status).toBe(206);
  // What is surely on the disk ends with the first piece beyond 64 MB, however the network has cut them.
  const from = Number(/^bytes=(\d+)-$/.exec(String(last?.headers?.["range"]))?.[1]) / MEGABYTE;
  expect([from >= 64, from < 69]).toEqual([true, true]);
});

test("a source that changes while it is read fails by itself, and the device keeps its older file", async () => {
  const { here, there, device, world, manager, enqueue, ended } = await transferHome();
  await writeFile(join(there, "in/a.bin"), "older");
  await writeFile(join(here, "a.bin"), randomBytes(64 * MEGABYTE));
  await writeFile(join(here, "b.txt"), "b");
  device.fail(UPLOAD, { hold: "first" });
  const sources = [join(here, "a.bin"), join(here, "gone.txt"), join(here, "b.txt")];
  const id = await enqueue("upload.enqueue", { targetPath: "/in", mode: overwrite, sources });
  await world.holds.held("first");
  await appendFile(join(here, "a.bin"), "more");
  world.holds.release("first");
  const failed = { status: "fail", errorCode: "SOURCE_CHANGED", errorPath: sources[0], completeFileCount: 1 };
  expect(await ended(id)).toMatchObject(failed);
  expect(await readFile(join(there, "in/a.bin"), "utf8")).toBe("older");
  expect((await readdir(join(there, "in"))).toSorted()).toEqual(["a.bin", "b.txt"]);
  const { items } = (await manager.call("task.files", { taskId: id, offset: 0, limit: 10 })) as {
    items: SidecarFileRow[];
  };
  expect(items.map(({ rel, error, serverPath }) => [rel, error, serverPath])).toEqual([
    ["a.bin", "SOURCE_CHANGED", ""],
    ["gone.txt", "SOURCE_NOT_FOUND", ""],
    ["b.txt", "", "/in/b.txt"],
  ]);
});

const MANY = 60;
const nameAt = (at: number) => `${String(at).padStart(3, "0")}.txt`;
type Home = Awaited<ReturnType<typeof transferHome>>;

test.each<[string, (home: Home, begin: () => Promise<string>) => Promise<string>]>([
  [
    "a device that gets full",
    async ({ device }, begin) => {
      device.room = 20_500;
      return begin();
    },
  ],
  [
    "files that are taken away",
    async ({ here, device, world }, begin) => {
      device.fail(UPLOAD, { hold: "first" });
      const id = await begin();
      await world.holds.held("first");
      for (const at of [40, 50, 55, 59]) await rm(join(here, "all", nameAt(at)), { force: true });
      world.holds.release("first");
      return id;
    },
  ],
  ...[["task.cancel"], ["task.pause", "task.cancel"]].map(
    (stops): [string, (home: Home, begin: () => Promise<string>) => Promise<string>] => [
      stops.join(" and "),
      async ({ there, device, world, manager }, begin) => {
        // As many as leave at once.
        const holds = ["1", "2", "3", "4", "5", "6", "7", "8"];
        const holdNext = () => holds.forEach((hold) => device.fail(UPLOAD, { hold }));
        const allHeld = () => Promise.all(holds.map((hold) => world.holds.held(hold)));
        const release = () => holds.forEach((hold) => world.holds.release(hold));
        holdNext();
        const id = await begin();
        await allHeld();
        holdNext();
        release();
        await allHeld();
        for (const stop of stops) await manager.call(stop, { taskId: id, byUser: true });
        release();
        // What had left by then arrives.
        await expect.poll(() => readdir(join(there, "in/all"))).toHaveLength(16);
        return id;
      },
    ],
  ),
])("after %s the account says what lies on the device, and another go brings exactly the others", async (_, play) => {
  const home = await transferHome();
  const { here, there, device, world, manager, bound, enqueue, until: seen, ended } = home;
  await mkdir(join(here, "all"));
  const fill = async () => {
    for (let at = 0; at < MANY; at++) await writeFile(join(here, "all", nameAt(at)), Buffer.alloc(1000, at));
  };
  await fill();
  const id = await play(home, () => enqueue("upload.enqueue", { targetPath: "/in", sources: [join(here, "all")] }));
  await ended(id);
  const namesThere = async () => (await readdir(join(there, "in/all"))).toSorted();
  const before = await namesThere();
  await expect.poll(() => home.views.get(id)?.account).toMatchObject({ wanted: MANY, arrived: before.length });
  const { items } = (await manager.call("task.files", { taskId: id, byNeed: true })) as { items: SidecarFileRow[] };
  const done = items.map((row) => row.done);
  expect(done).toEqual(done.toSorted((a, b) => Number(a) - Number(b)));
  const arrived = items.filter((row) => row.done).map(({ rel }) => rel.slice("all/".length));
  expect(arrived.toSorted()).toEqual(before);
  expect(before.length).toBeLessThan(MANY);

  await fill();
  device.room = Infinity;
  const sent = world.journal.entries.length;
  await manager.call("task.retry", { taskId: id, ...bound });
  expect(await seen(id, ({ status }) => status === "finish")).toMatchObject({ account: { arrived: MANY } });
  expect(await namesThere()).toEqual(Array.from({ length: MANY }, (__, at) => nameAt(at)));
  const again = world.journal.entries.slice(sent).filter(({ method, path }) => `${method} ${path}` === UPLOAD);
  expect(new Set(again.map(({ query }) => new URLSearchParams(query).get("rel"))).size).toBe(MANY - before.length);
});

test("a full device fails the task, and with room again it goes on where it stopped", async () => {
  const { here, there, device, manager, bound, enqueue, until: seen, ended } = await transferHome();
  const bytes = randomBytes(50 * MEGABYTE);
  await writeFile(join(here, "a.bin"), bytes);
  device.room = 40 * MEGABYTE;
  const id = await enqueue("upload.enqueue", { targetPath: "/in", sources: [join(here, "a.bin")] });
  expect(await ended(id)).toMatchObject({ status: "fail", errorCode: "62028" });
  const used = 40 * MEGABYTE - device.room;
  device.room = 50 * MEGABYTE - used;
  await manager.call("task.retry", { taskId: id, ...bound });
  expect(await seen(id, ({ status }) => status === "finish")).toMatchObject({ retryCount: 1 });
  expect([(await readFile(join(there, "in/a.bin"))).equals(bytes), device.room]).toEqual([true, 0]);
});

test.each([
  [keep_both, "new", ["a (1).txt", "a.txt"], "old"],
  [overwrite, "new", ["a.txt"], "new"],
  [skip, "old", ["a.txt"], "old"],
])("a taken name is answered by mode %i on both sides", async (mode, newest, names, first) => {
  const { here, there, enqueue, ended } = await transferHome();
  const back = join(here, "back");
  await mkdir(back);
  await writeFile(join(here, "a.txt"), "new");
  for (const folder of [join(there, "in"), back]) await writeFile(join(folder, "a.txt"), "old");
  await ended(await enqueue("upload.enqueue", { targetPath: "/in", mode, sources: [join(here, "a.txt")] }));
  await writeFile(join(there, "a.txt"), "new");
  const down = await ended(await enqueue("download.enqueue", { localDir: back, mode, sources: [{ path: "/a.txt" }] }));
  expect([down.status, down.skipCount]).toEqual(["finish", mode === skip ? 1 : 0]);
  for (const folder of [join(there, "in"), back]) {
    expect((await readdir(folder)).toSorted()).toEqual(names);
    expect(await readFile(join(folder, "a.txt"), "utf8")).toBe(first);
    expect(await readFile(join(folder, names[0]!), "utf8")).toBe(newest);
  }
});

test("the page of a hotel isn’t taken for a file", async () => {
  const { here, there, device, enqueue, ended } = await transferHome();
  await writeFile(join(there, "film.mp4"), "the film");
  device.fail(VIEW, WELCOME);
  const down = { localDir: here, sources: [{ path: "/film.mp4" }] };
  expect(await ended(await enqueue("download.enqueue", down))).toMatchObject({ status: "finish" });
  expect(await readFile(join(here, "film.mp4"), "utf8")).toBe("the film");
});

test("a name as long as the disk can hold has room for its number", async () => {
  const { here, there, enqueue, ended } = await transferHome();
  const name = `${"夏".repeat(83)}.txt`;
  await writeFile(join(there, name), "new");
  await writeFile(join(here, name), "old");
  const down = { localDir: here, mode: keep_both, sources: [{ path: `/${name}` }] };
  expect(await ended(await enqueue("download.enqueue", down))).toMatchObject({ status: "finish" });
  const texts = await Promise.all((await readdir(here)).map((each) => readFile(join(here, each), "utf8")));
  expect(texts.toSorted()).toEqual(["new", "old"]);
});

test.each([
  [keep_both, "link", "before"],
  [keep_both, "link", "after"],
  [keep_both, "unlink", "after"],
  [overwrite, "rename", "before"],
  [overwrite, "rename", "after"],
])("a process killed while it names a file leaves it there once: mode %i, %s, %s", async (mode, step, when) => {
  const program = sidecarWith(`
    import files from "node:fs/promises";
    import { syncBuiltinESMExports } from "node:module";
    const step = files.${step};
    files.${step} = async (path, ...rest) => {
      const isOurs = String(path).endsWith(".part");
      if (isOurs && ${when === "before"}) dieOnce();
      await step(path, ...rest);
      if (isOurs) dieOnce();
    };
    syncBuiltinESMExports();`);
  const { here, there, manager, bound, enqueue, ended } = await transferHome(program);
  await writeFile(join(there, "rec-7.m4a"), "new");
  for (const name of ["rec-7.m4a", "Talk.m4a"]) await writeFile(join(here, name), "old");
  const exited = new Promise<void>((resolve) => (manager.hooks.onExited = resolve));
  const sources = [{ path: "/rec-7.m4a", name: "Talk.m4a" }];
  const id = await enqueue("download.enqueue", { localDir: here, mode, sources });
  await exited;
  await manager.start();
  await manager.call("task.resume", { taskId: id, ...bound });
  expect(await ended(id)).toMatchObject({ status: "finish" });
  const names = (await readdir(here)).toSorted();
  const saved = mode === overwrite ? "Talk.m4a" : "Talk (1).m4a";
  expect(names).toEqual([...new Set([saved, "Talk.m4a", "rec-7.m4a"])]);
  const texts = await Promise.all(names.map((name) => readFile(join(here, name), "utf8")));
  expect(texts).toEqual(names.map((name) => (name === saved ? "new" : "old")));
});

test("a recording leaves while it grows, and is whole once it is sealed", async () => {
  const { here, there, device, manager, enqueue, until: seen, ended } = await transferHome();
  const path = join(here, "talk.wav");
  await writeFile(path, "begin ");
  const entries = [{ path, rel: "talk.wav", taskKey: "talk", growing: true }];
  const growing = { targetPath: "/in", tickMs: 100, clientRef: "meeting-audio:talk", entries };
  const id = await enqueue("upload.enqueue", growing);
  await seen(id, ({ completeSize }) => completeSize === 0);
  device.fail(UPLOAD, "lost-answer");
  await appendFile(path, "middle ");
  // Whoever asks twice gets the same task.
  expect(await enqueue("upload.enqueue", growing)).toBe(id);
  await appendFile(path, "end");
  await manager.call("upload.finish", { taskId: id });
  expect(await ended(id)).toMatchObject({ status: "finish", totalSize: 16 });
  expect(await readFile(join(there, "in/talk.wav"), "utf8")).toBe("begin middle end");
});

test("strangers at its door disturb nobody, and nobody else gets its tasks", async () => {
  const { data, manager } = await transferHome();
  const { port } = manager.running!;
  const visit = (write: (send: (text: string) => void) => void) =>
    new Promise<string>((resolve) => {
      let heard = "";
      const socket = connect(port, "127.0.0.1", () => write((text) => socket.writable && socket.write(text)));
      socket.on("data", (chunk) => (heard += String(chunk))).on("error", () => {});
      socket.on("close", () => resolve(heard));
    });
  const handshake = { jsonrpc: "2.0", id: 1, method: "handshake", params: { token: "0".repeat(64) } };
  const heard = await Promise.all([
    visit((send) => send(`${JSON.stringify(handshake)}\n`)),
    visit((send) => send(`${JSON.stringify({ id: 1, method: "task.list" })}\n`)),
    visit((send) => send("x".repeat(20 * MEGABYTE))),
  ]);
  expect(heard).toEqual(["", "", ""]);
  expect(await manager.call("task.list")).toEqual({ tasks: [] });
  const second = new SidecarManager({ folder: data, program: sidecarProgram, backoffMs: [] });
  await expect(second.start()).rejects.toThrow("sidecar exited before ready");
});

test("a cancelled or removed download leaves nothing on this disk, also when the process was killed before", async () => {
  const { here, there, device, manager, bound, enqueue, until: seen } = await transferHome();
  const back = join(here, "back");
  await mkdir(back);
  for (const name of ["a.bin", "b.bin"]) await writeFile(join(there, name), randomBytes(3 * MEGABYTE));
  const sources = [{ path: "/a.bin" }, { path: "/b.bin" }];
  const begin = async () => {
    device.fail(VIEW, { silentAfter: 2 * MEGABYTE });
    device.fail(VIEW, { silentAfter: 2 * MEGABYTE });
    const taskId = await enqueue("download.enqueue", { localDir: back, sources });
    await seen(taskId, ({ completeSize }) => completeSize >= 3.9 * MEGABYTE);
    expect(await readdir(back)).toHaveLength(2);
    return taskId;
  };
  await manager.call("task.cancel", { taskId: await begin() });
  await expect.poll(() => readdir(back)).toEqual([]);

  const killed = await begin();
  await killSidecar(manager);
  await manager.call("task.cancel", { taskId: killed });
  await expect.poll(() => readdir(back)).toEqual([]);
  // Who wants it after all gets it whole.
  await manager.call("task.retry", { taskId: killed, ...bound });
  expect(await seen(killed, ({ status }) => status === "finish" || status === "fail")).toMatchObject({
    status: "finish",
  });
  expect((await readdir(back)).toSorted()).toEqual(["a.bin", "b.bin"]);
});

test("what is still being found of an upload that was cancelled and removed goes nowhere", async () => {
  const { here, there, manager, enqueue, ended } = await transferHome();
  await mkdir(join(here, "all"));
  await Promise.all(Array.from({ length: 3000 }, (_, at) => writeFile(join(here, "all", `${at}.txt`), "")));
  const taskId = await enqueue("upload.enqueue", { targetPath: "/in", sources: [join(here, "all")] });
  await manager.call("task.cancel", { taskId });
  await manager.call("task.remove", { taskId });
  await mkdir(join(there, "other"));
  await writeFile(join(here, "b.txt"), "b");
  const next = await enqueue("upload.enqueue", { targetPath: "/other", sources: [join(here, "b.txt")] });
  expect(await ended(next)).toMatchObject({ status: "finish", fileCount: 1 });
  expect(await readdir(join(there, "other"))).toEqual(["b.txt"]);
});

test("downloads that are cancelled at any moment leave only whole files, also on a drive that was away", async () => {
  expect(await playCancels(3, undefined, 12)).toBeUndefined();
});

test("a folder that can't be listed is named, everything else arrives, and the next try looks there again", async () => {
  const { here, there, device, world, manager, bound, enqueue, until: seen, ended } = await transferHome();
  const back = join(here, "back");
  await mkdir(back);
  for (const name of ["all/a.txt", "all/one/b.txt", "all/two/c.txt"]) {
    await mkdir(join(there, name, ".."), { recursive: true });
    await writeFile(join(there, name), name);
  }
  // A file has the folder's name on this computer.
  await writeFile(join(back, "all"), "mine");
  const list = "POST /api/v1/file/list";
  const refusal: DeviceFault = { status: 403, json: { code: 60_010, message: "no", data: null } };
  device.fail(list, { hold: "first" });
  const id = await enqueue("download.enqueue", { localDir: back, sources: [{ path: "/all", isDirectory: true }] });
  await world.holds.held("first");
  device.fail(list, refusal);
  world.holds.release("first");
  expect(await ended(id)).toMatchObject({
    status: "fail",
    errorCode: "60010",
    account: { wanted: 2, arrived: 2, closedFolders: 1 },
  });
  const files = async () =>
    (await readdir(back, { recursive: true, withFileTypes: true })).filter((one) => one.isFile()).length;
  expect([await files(), await readFile(join(back, "all"), "utf8")]).toEqual([3, "mine"]);
  await manager.call("task.retry", { taskId: id, ...bound });
  expect(await seen(id, ({ status }) => status === "finish")).toMatchObject({ completeFileCount: 3 });
  const names = await readdir(join(back, "all (1)"), { recursive: true });
  expect(names.map((name) => name.replaceAll("\\", "/")).toSorted()).toEqual([
    "a.txt",
    "one",
    "one/b.txt",
    "two",
    "two/c.txt",
  ]);
});

test("a folder of which the device tells only a part isn't taken for whole", async () => {
  const { here, there, device, enqueue, ended } = await transferHome();
  await mkdir(join(there, "all"));
  const names = Array.from({ length: 501 }, (_, at) => `${1000 + at}.txt`);
  await Promise.all(names.map((name) => writeFile(join(there, "all", name), name)));
  const rows = names.map((filename) => ({ filename, path: `/all/${filename}`, is_dir: false, size: 8 }));
  const download = async (localDir: string, data: object) => {
    device.fail("POST /api/v1/file/list", { status: 200, json: { code: 200, msg: "", data } });
    const sources = [{ path: "/all", isDirectory: true }];
    return ended(await enqueue("download.enqueue", { localDir, mode: skip, sources }));
  };
  // A full page, and no word of how many there are. All but the last file are here already.
  await cp(join(there, "all"), join(here, "all"), { recursive: true });
  await rm(join(here, "all/1500.txt"));
  expect(await download(here, { content: rows.slice(0, 500) })).toMatchObject({ status: "finish", skipCount: 500 });
  expect(await readFile(join(here, "all/1500.txt"), "utf8")).toBe("1500.txt");
  const [first, { path: _, ...nameless }] = [rows[0], rows[1]!];
  expect(await download(here, { total: 2, content: [first, nameless] })).toMatchObject({
    status: "fail",
    errorCode: "DEVICE_ANSWER_UNKNOWN",
  });
});

test("an empty folder whose name a file has here isn't said to have come", async () => {
  const { here, there, enqueue, ended } = await transferHome();
  const back = join(here, "back");
  await mkdir(join(there, "all/nothing"), { recursive: true });
  await mkdir(join(back, "all"), { recursive: true });
  await writeFile(join(back, "all/nothing"), "mine");
  const id = await enqueue("download.enqueue", { localDir: back, sources: [{ path: "/all", isDirectory: true }] });
  expect(await ended(id)).toMatchObject({ status: "fail", errorCode: "TARGET_TAKEN" });
  expect(await readFile(join(back, "all/nothing"), "utf8")).toBe("mine");
});

test("a device of whose way nobody knows for a moment is tried where it was", async () => {
  const { here, there, device, manager, enqueue, ended } = await transferHome();
  await writeFile(join(there, "a.bin"), randomBytes(MEGABYTE));
  manager.hooks.fileOrigin = () => Promise.reject(new Error("no way"));
  device.fail(VIEW, "reset");
  const sources = [{ path: "/a.bin" }];
  const id = await enqueue("download.enqueue", { localDir: here, sources, fileRouteId: "way" });
  expect(await ended(id)).toMatchObject({ status: "finish" });
});

test("devices and disks that are silent hold up no transfer of others", async () => {
  const { here, device, manager, enqueue, until: seen, ended } = await transferHome();
  await writeFile(join(here, "a.txt"), "a");
  const upload = { targetPath: "/in", sources: [join(here, "a.txt")] };
  const isMoving = ({ status }: SidecarTaskView) => status === "doing";
  for (const hold of ["one", "two", "three", "four"]) {
    device.fail(UPLOAD, { hold });
    await seen(await enqueue("upload.enqueue", upload), isMoving);
  }
  const there = temporaryFolder();
  await mkdir(join(there, "in"));
  const { device: other, token: authToken } = await deviceForTest({ files: there });
  const route = { deviceSn: other.sn, origin: `http://${other.host}:${other.port}`, apiPrefix: "" };
  const sendToOther = (params: object) => enqueue("upload.enqueue", { ...params, route, authToken });
  expect(await ended(await sendToOther(upload))).toMatchObject({ status: "finish" });
  if (process.platform !== "linux") return;

  // Whoever opens a pipe waits for its other end, as for a drive in the network that is lost.
  const drive = mkdtempSync("/dev/shm/silent-drive-");
  onTestFinished(() => rm(drive, { recursive: true }));
  const entries = ["1", "2", "3", "4", "5", "6"].map((rel) => ({ path: join(drive, rel), rel }));
  execFileSync(
    "mkfifo",
    entries.map(({ path }) => path),
  );
  await seen(await sendToOther({ targetPath: "/in", entries }), isMoving);
  expect(await ended(await sendToOther(upload))).toMatchObject({ status: "finish" });
  // Nor do they keep the process from its end.
  const exited = new Promise<void>((resolve) => (manager.hooks.onExited = resolve));
  process.kill(manager.running!.pid, "SIGTERM");
  await exited;
});
