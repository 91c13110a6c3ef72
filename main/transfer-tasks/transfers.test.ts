import { randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { refusable } from "#platform/common/emitter.ts";
import type { MenuItem } from "#platform/services.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { TaskCenterTask } from "#shared/transfer/task-center.ts";
import { transferPage } from "#test/support/transfer-page.ts";

type Tasks = NonNullable<DesktopBridge["tasks"]>;
const MEGABYTE = 1024 * 1024;

const taskOf = async (tasks: Tasks, id: string) => (await tasks.list!()).tasks.find((task) => task.id === id);
/** The task once it has come so far. */
async function becomes(tasks: Tasks, id: string, ...statuses: string[]): Promise<TaskCenterTask> {
  await expect.poll(async () => statuses.includes((await taskOf(tasks, id))?.status ?? "gone")).toBe(true);
  return (await taskOf(tasks, id)) as TaskCenterTask;
}
/** Presses a line of the tray's menu. */
function press(label: string, asked: readonly { what: string; value?: unknown }[]): void {
  const { items } = asked.findLast(({ what }) => what === "tray")!.value as { items: MenuItem[] };
  for (const item of items) if (item.kind === "item" && item.label === label) item.onClick();
}
const upload = (path: string) => ({ path, name: basename(path), size: 0 });

test("files go to a device and back from the page's word on, and everybody sees them move", async () => {
  const { here, there, tasks, session, host } = await transferPage();
  const bytes = randomBytes(3 * MEGABYTE);
  await writeFile(join(here, "a.bin"), bytes);
  const seen: string[] = [];
  tasks.onChanged!(({ changed }) => seen.push(...changed.map(({ status }) => status)));
  const request = { ...session, targetDir: "/in", files: [upload(join(here, "a.bin"))] };
  const up = await tasks.enqueueUpload!(request);
  expect(up).toMatchObject({ type: "upload", title: "a.bin", deviceSn: session.deviceSn });
  expect(await becomes(tasks, up.id, "completed", "failed")).toMatchObject({ progress: 100, totalBytes: bytes.length });
  expect((await readFile(join(there, "in/a.bin"))).equals(bytes)).toBe(true);
  expect(seen.at(-1)).toBe("completed");

  const back = join(here, "back");
  await mkdir(back);
  const files = [{ path: "/in/a.bin", size: bytes.length }];
  const down = await tasks.enqueueDownload!({ ...session, targetDir: back, files });
  expect(await becomes(tasks, down.id, "completed", "failed")).toMatchObject({ status: "completed", localPath: back });
  expect((await readFile(join(back, "a.bin"))).equals(bytes)).toBe(true);
  expect(host.relaunch.runningTransfers()).toBe(0);
  expect((await tasks.clear!("upload", "completed")).tasks.map(({ id }) => id)).toEqual([down.id]);
});

test("a page sends only what the user has chosen in its window, and saves only there", async () => {
  const { tasks, session, here, open } = await transferPage();
  const request = { ...session, targetDir: "/in", files: [upload("/etc/hostname")] };
  const photos = await open("photos");
  for (const one of [tasks, photos.tasks!])
    await expect(one.enqueueUpload!(request)).rejects.toThrow("only what the user has chosen can be sent");
  const own = { ...request, files: [upload(join(here, "a.txt"))] };
  await expect(photos.tasks!.enqueueUpload!(own)).rejects.toThrow("only what the user has chosen can be sent");
  const wish = { ...session, targetDir: "/etc/xdg/autostart", files: [{ path: "/in/a.desktop" }] };
  await expect(tasks.enqueueDownload!(wish)).rejects.toThrow("download folder was never picked");
});

test("one name that no device can have keeps no other file from leaving", async () => {
  const { here, there, tasks, session } = await transferPage();
  const names = ["a.txt", "b\\c.txt"];
  for (const name of names) await writeFile(join(here, name), name);
  const files = names.map((name) => upload(join(here, name)));
  const { id } = await tasks.enqueueUpload!({ ...session, targetDir: "/in", files });
  const failures = [{ name: names[1], error: "FILE_INVALID_NAME" }];
  expect(await becomes(tasks, id, "failed", "completed")).toMatchObject({ account: { arrived: 1, failures } });
  expect(await readdir(join(there, "in"))).toEqual(["a.txt"]);
});

test("a damaged picture among others keeps none of them from the device, nor from their album", async () => {
  const { here, there, tasks, session } = await transferPage();
  const jpeg = Buffer.from("ffd8ffe0", "hex");
  await writeFile(join(here, "a.jpg"), jpeg);
  await writeFile(join(here, "empty.jpg"), "");
  // As a Mac leaves it on a stick.
  await writeFile(join(here, "._a.jpg"), Buffer.from("00051607", "hex"));
  const files = ["empty.jpg", "a.jpg", "._a.jpg", "gone.jpg"].map((name) => upload(join(here, name)));
  const request = { ...session, targetDir: "/in", files, validateMedia: true };
  const { id, leftOut } = await tasks.enqueueUpload!(request);
  expect(leftOut).toEqual(["empty.jpg", "._a.jpg"]);
  // What can't be read fails by its own name.
  const failures = [{ name: "gone.jpg", error: "FILE_SOURCE_LOST" }];
  expect(await becomes(tasks, id, "partial_failed", "failed", "completed")).toMatchObject({
    errorPath: join(here, "gone.jpg"),
    account: { wanted: 2, arrived: 1, failed: 1, left: 0, failures },
  });
  expect(await readdir(join(there, "in"))).toEqual(["a.jpg"]);

  const albumUpload = { albumId: 1, mediaType: "image", sessionEpoch: 1 };
  const inAlbum = await tasks.enqueueUpload!({ ...request, albumUpload });
  expect(inAlbum.leftOut).toEqual(["empty.jpg", "._a.jpg", "gone.jpg"]);
  await expect(tasks.enqueueUpload!({ ...request, files: files.slice(0, 1) })).rejects.toThrow("INVALID_MEDIA_UPLOAD");
});

test("pictures are in their album once, whatever is lost; without their account they wait for it", async () => {
  const { here, home, desktop, tasks, session, device, sign } = await transferPage();
  const names = ["a.jpg", "b.jpg"];
  for (const name of names) await writeFile(join(here, name), name);
  const headers = { authorization: `Bearer ${session.accessToken}` };
  const made = await fetch(`${session.baseUrl}/api/v1/album`, { headers, method: "POST", body: '{"title":"Lake"}' });
  const { id: albumId } = ((await made.json()) as { data: { id: number } }).data;
  const albumUpload = { albumId, mediaType: "image", sessionEpoch: 1 };
  const request = { ...session, targetDir: "/in", files: names.map((name) => upload(join(here, name))), albumUpload };
  const members = async () => {
    const answer = await fetch(`${session.baseUrl}/api/v1/album/${albumId}/items`, { headers });
    type Items = { path: string }[];
    const { data } = (await answer.json()) as { data: Items | { items: Items } };
    return (Array.isArray(data) ? data : data.items).map(({ path }) => path).toSorted();
  };
  device.fail(`POST /api/v1/album/${albumId}/items`, "lost-answer");
  await becomes(tasks, (await tasks.enqueueUpload!(request)).id, "completed", "failed");
  expect(await members()).toEqual(["/in/a.jpg", "/in/b.jpg"]);

  await expect(tasks.enqueueUpload!({ ...request, files: [upload(join(here, "notes.txt"))] })).rejects.toThrow(
    "INVALID_MEDIA_UPLOAD",
  );

  device.fail(`POST /api/v1/album/${albumId}/items`, { hold: "album" });
  const { id } = await tasks.enqueueUpload!(request);
  await home.world.holds.held("album");
  expect(await taskOf(tasks, id)).toMatchObject({ status: "running", progress: 99, albumAttaching: true });
  desktop.accountSession!.is!({ state: "signed-out", sessionEpoch: 2 });
  // Nobody else sees it.
  expect((await tasks.list!()).tasks).toEqual([]);
  home.world.holds.release("album");
  const sent = () => home.world.journal.entries.filter(({ path }) => path === "/api/v1/file/upload").length;
  const before = sent();
  sign("robin", 3);
  expect(await becomes(tasks, id, "failed")).toMatchObject({ errorCode: "ALBUM_UPLOAD_ATTACH_FAILED" });
  await tasks.retry!(id, session);
  await becomes(tasks, id, "completed");
  expect([sent(), await members()]).toEqual([before, ["/in/a (1).jpg", "/in/a.jpg", "/in/b (1).jpg", "/in/b.jpg"]]);
});

test("whoever isn't looking hears of pictures without their album that they have come", async () => {
  const { here, desktop, tasks, session, device, asked } = await transferPage();
  await desktop.notifications!.syncPreferences!({ ready: true, sessionEpoch: 1, items: [] });
  await writeFile(join(here, "a.jpg"), "a");
  device.fail("POST /api/v1/album/1/items", { status: 403, json: { code: 60_010, message: "no", data: null } });
  const albumUpload = { albumId: 1, mediaType: "image", sessionEpoch: 1 };
  const files = [upload(join(here, "a.jpg"))];
  const { id } = await tasks.enqueueUpload!({ ...session, targetDir: "/in", files, albumUpload });
  await becomes(tasks, id, "failed");
  const notices = () => asked.flatMap(({ what, value }) => (what === "notify" ? [value] : []));
  await expect.poll(notices).toMatchObject([{ title: "On your device, but not in the album yet" }]);
});

test("quitting from the tray asks while files move, and what is left rests then", async () => {
  const { here, home, device, tasks, session, asked, answers, start } = await transferPage();
  await writeFile(join(here, "a.txt"), "a");
  device.fail("POST /api/v1/file/upload", { hold: "sending" });
  const { id } = await tasks.enqueueUpload!({ ...session, targetDir: "/in", files: [upload(join(here, "a.txt"))] });
  await home.world.holds.held("sending");
  await becomes(tasks, id, "running");
  const quit = () => press("Quit Morvane Tolv", asked);
  quit();
  const questions = () => asked.filter(({ what }) => what === "message").map(({ value }) => value);
  await expect
    .poll(questions)
    .toMatchObject([
      { message: expect.stringMatching(/^A transfer is still/) as unknown, buttons: ["Cancel", "Quit"] },
    ]);
  expect((await taskOf(tasks, id))?.status).toBe("running");
  answers.message.push(1);
  quit();
  await expect.poll(() => asked.some(({ what }) => what === "end")).toBe(true);
  home.world.holds.release("sending");
  const next = await start();
  await becomes(next.tasks, id, "paused");
  expect(await taskOf(next.tasks, id)).not.toHaveProperty("autoRetry");
});

test("files go on moving when something keeps the application from quitting after all", async () => {
  const { here, home, device, host, tasks, session, asked, answers } = await transferPage();
  await writeFile(join(here, "a.txt"), "a");
  device.fail("POST /api/v1/file/upload", { hold: "sending" });
  const { id } = await tasks.enqueueUpload!({ ...session, targetDir: "/in", files: [upload(join(here, "a.txt"))] });
  await home.world.holds.held("sending");
  await becomes(tasks, id, "running");
  tasks.onAutoRetryDue!(({ taskIds }) => void tasks.autoRetry!(taskIds[0]!, { context: session }));
  // A page with something that isn't saved.
  const stays = new Promise<void>((resolve) =>
    host.main.current?.on("close", (close) => {
      close.refuse();
      resolve();
    }),
  );
  answers.message.push(1);
  press("Quit Morvane Tolv", asked);
  await stays;
  home.world.holds.release("sending");
  await becomes(tasks, id, "completed");
  expect(asked.some(({ what }) => what === "end")).toBe(false);
});

test("the tray leads to the transfers also when the window was closed, and has to load first", async () => {
  const page = await transferPage();
  const { host, asked } = page;
  host.main.current?.destroy();
  const window = host.main.open();
  const opened: unknown[] = [];
  window.on("loaded", () => page.pageOf(window).port.on("tasks.onOpen", (wish) => opened.push(wish)));
  press("Show transfers", asked);
  await expect.poll(() => opened).toEqual([{ source: "tray" }]);
});

test("on a Mac the same is asked when the browser was quit, which then comes back", async () => {
  const { here, home, device, host, tasks, session, asked, answers, system } = await transferPage();
  const quitBrowser = () => {
    const quit = refusable();
    host.main.current?.destroy();
    system.report("browser-quit", quit);
    return quit.refused;
  };
  await writeFile(join(here, "a.txt"), "a");
  device.fail("POST /api/v1/file/upload", { hold: "sending" });
  const { id } = await tasks.enqueueUpload!({ ...session, targetDir: "/in", files: [upload(join(here, "a.txt"))] });
  await home.world.holds.held("sending");
  await becomes(tasks, id, "running");
  expect(quitBrowser()).toBe(true);
  // Who stays has a window again.
  await expect.poll(() => host.main.current?.closed).toBe(false);
  expect(asked.some(({ what }) => what === "end")).toBe(false);
  answers.message.push(1);
  expect(quitBrowser()).toBe(true);
  await expect.poll(() => asked.some(({ what }) => what === "end")).toBe(true);
  home.world.holds.release("sending");
  expect(host.main.current).toBeUndefined();
});

test("where closing the window could mean the application, the user is asked; a wanted update waits for nobody", async () => {
  const { here, home, device, host, tasks, session, asked } = await transferPage();
  await writeFile(join(here, "a.txt"), "a");
  device.fail("POST /api/v1/file/upload", { hold: "sending" });
  const { id } = await tasks.enqueueUpload!({ ...session, targetDir: "/in", files: [upload(join(here, "a.txt"))] });
  await home.world.holds.held("sending");
  await becomes(tasks, id, "running");
  const window = host.main.current!;
  window.show();
  expect([await window.close(), window.closed]).toEqual([false, false]);
  const questions = () => asked.filter(({ what }) => what === "message").length;
  await expect.poll(questions).toBe(1);
  // Another question means that the first was answered. Who doesn't want to quit keeps the window as it was.
  await expect.poll(async () => (await window.close()) || questions()).toBe(2);
  expect(window.state).toMatchObject({ visible: true, mode: "normal" });
  expect((await taskOf(tasks, id))?.status).toBe("running");
  expect(await host.relaunch.endWith(window, () => {})).toBe(true);
  home.world.holds.release("sending");
});

test("what a sign-out interrupts goes on with the same account, and the next one sees nothing of it", async () => {
  const { here, there, device, home, tasks, session, desktop, sign } = await transferPage();
  for (const name of ["a.txt", "b.txt"]) await writeFile(join(here, name), name);
  const send = (name: string) =>
    tasks.enqueueUpload!({ ...session, targetDir: "/in", files: [upload(join(here, name))] });
  const done = await send("a.txt");
  await becomes(tasks, done.id, "completed");
  const failed = await send("gone.txt");
  await becomes(tasks, failed.id, "failed");
  device.fail("POST /api/v1/file/upload", { hold: "sending" });
  const cut = await send("b.txt");
  await home.world.holds.held("sending");
  tasks.onAutoRetryDue!(({ taskIds }) => void tasks.autoRetry!(taskIds[0]!, { context: session }));
  const ids = async () => (await tasks.list!()).tasks.map(({ id }) => id);
  sign("ann", 2);
  home.world.holds.release("sending");
  expect(await ids()).toEqual([]);
  await tasks.clear!("upload", "all");
  sign("robin", 3);
  await becomes(tasks, cut.id, "completed");
  await expect.poll(ids).toEqual([cut.id, failed.id]);
  expect((await readdir(join(there, "in"))).toSorted()).toEqual(["a.txt", "b.txt"]);
  // A session that has ended by itself takes nothing out of the list.
  desktop.accountSession!.is!({ state: "signed-out", sessionEpoch: 4 });
  sign("robin", 5);
  // Behind whatever the sidecar would have been asked to remove.
  await tasks.files!(cut.id, 0, 1);
  expect(await ids()).toEqual([cut.id, failed.id]);
  await desktop.accountSession!.leave!("robin");
  desktop.accountSession!.is!({ state: "signed-out", sessionEpoch: 6 });
  sign("robin", 7);
  await expect.poll(ids).toEqual([failed.id]);
});

test("what the user stops in the moment in which it is tried again stays stopped", async () => {
  const { here, there, device, tasks, session } = await transferPage();
  await writeFile(join(there, "a.bin"), randomBytes(3 * MEGABYTE));
  const VIEW = "GET /api/v1/file/view";
  const ids: string[] = [];
  const times = Array.from({ length: 12 }, (_, at) => at);
  for (const _ of times) device.fail(VIEW, "reject-before-execution");
  // No other try brings one to its end.
  for (const _ of times) device.fail(VIEW, { silentAfter: MEGABYTE });
  const stopped: Promise<unknown>[] = [];
  tasks.onAutoRetryDue!(({ taskIds: [id = ""] }) => {
    const at = ids.indexOf(id);
    const stop = () => void stopped.push(at % 2 ? tasks.cancel!(id) : tasks.pause!(id));
    // The first of them before the page has answered.
    if (at < 2) stop();
    void tasks.autoRetry!(id, { context: session });
    if (at >= 2) setTimeout(stop, (at >> 1) * 3);
  });
  const files = [{ path: "/a.bin", size: 3 * MEGABYTE }];
  for (const _ of times) ids.push((await tasks.enqueueDownload!({ ...session, targetDir: here, files })).id);
  await expect.poll(() => stopped.length).toBe(ids.length);
  await Promise.all(stopped);
  await new Promise((resolve) => setTimeout(resolve, 300));
  const ends = await Promise.all(ids.map(async (id) => (await taskOf(tasks, id))?.status ?? "cancelled"));
  expect(ends.filter((_, at) => at % 2)).toEqual(ids.slice(6).map(() => "cancelled"));
  expect(ends.filter((end, at) => !(at % 2) && !["paused", "failed"].includes(end))).toEqual([]);
});
