import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UpdaterEvent } from "#platform/services.ts";
import { hostForTest } from "#test/support/host.ts";
import { AppUpdater } from "./app-updater.ts";
import { createUpdateCheckScheduler, createWindowsUpdateForegroundController } from "./update-schedule.ts";

function updaterForTest() {
  const steps: string[] = [];
  const around = { transfers: 0, ends: true };
  let tell: (event: UpdaterEvent) => void = () => {};
  const app = new AppUpdater({
    updater: {
      channel: "stable",
      on: (listener) => ((tell = listener), () => {}),
      check: async () => void steps.push("check"),
      download: async () => void steps.push("download"),
      atEnd: (what) => void steps.push(what),
    },
    feed: "http://127.0.0.1/",
    version: "1.0.0",
    relaunch: {
      runningTransfers: () => around.transfers,
      endWith: async (_parent, last) => {
        if (around.ends) last();
        return around.ends;
      },
    },
    log: (_level, message) => void steps.push(message),
    onChanged: () => {},
  });
  return { app, steps, around, tell: (event: UpdaterEvent) => tell(event) };
}

test("an update is found, loaded and installed, and no later check forgets it", async () => {
  const { app, steps, tell } = updaterForTest();
  await app.check();
  tell({ kind: "available", version: "2.0.0" });
  tell({ kind: "progress", progress: { percent: 140, total: "x" } });
  const { progress } = app.state;
  await app.check();
  tell({ kind: "downloaded", version: "2.0.0" });
  await app.check();
  expect([progress, app.state]).toMatchObject([
    { percent: 100, transferred: 0, total: 0, bytesPerSecond: 0 },
    { phase: "downloaded", update: { version: "2.0.0" }, progress: null, error: null },
  ]);
  expect([app.installAppUpdateOnQuit().installOnQuit, (await app.installAppUpdate(undefined, false)).phase]).toEqual([
    true,
    "restarting",
  ]);
  expect(steps).toEqual(["check", "nothing", "download", "install", "install-and-start"]);
});

test("nothing is installed while work runs, unless the user says so; a window that stays keeps the update", async () => {
  const { app, steps, around, tell } = updaterForTest();
  const early = await app.installAppUpdate(undefined, true);
  tell({ kind: "downloaded", version: "2.0.0" });
  around.transfers = 2;
  const refused = [await app.installAppUpdate(undefined, false), app.installAppUpdateOnQuit()];
  around.ends = false;
  const stayed = await app.installAppUpdate(undefined, true);
  around.ends = true;
  const agreed = await app.installAppUpdate(undefined, true);
  expect([early, ...refused, stayed, agreed].map(({ phase, error }) => [phase, error])).toEqual([
    ["idle", null],
    ["downloaded", "还有 2 个传输任务正在进行，请完成或暂停后再安装更新。"],
    ["downloaded", "还有 2 个传输任务正在进行，请完成或暂停后再退出安装更新。"],
    ["downloaded", "restart-prevented"],
    ["restarting", null],
  ]);
  expect(steps).toEqual(["install-and-start"]);
});

test("a failed download can be tried again, and one failure is logged once", async () => {
  const { app, steps, tell } = updaterForTest();
  tell({ kind: "available", version: "2.0.0" });
  for (const message of ["offline", "still offline"]) tell({ kind: "error", message });
  const failed = app.state;
  await app.downloadAppUpdate();
  expect([failed.error, failed.update, app.state.phase]).toEqual([
    "still offline",
    { version: "2.0.0" },
    "downloading",
  ]);
  expect(steps).toEqual(["nothing", "download", '[update] failed while "downloading"', "nothing", "download"]);
});

test("where the application can't replace itself, that is all there is to say", async () => {
  const { open, host } = hostForTest();
  host.main.open();
  const page = await open();
  const { app, renderer } = (await page.getDesktopUpdateSnapshot?.()) ?? {};
  expect([app?.phase, renderer, (await page.checkForAppUpdate?.())?.phase]).toEqual([
    "unsupported",
    { pending: false },
    "unsupported",
  ]);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("updates are looked for at the start, every four hours and on return, once at a time", async () => {
  const MINUTE = 60_000;
  let finish = () => {};
  const looks: number[] = [];
  const logged: string[] = [];
  const begin = Date.now();
  const schedule = createUpdateCheckScheduler({
    isEnabled: () => true,
    checkRendererUpdate: () => Promise.reject(new Error("no feed")),
    checkAppUpdate() {
      // A wait that another test has left behind moves the clock by moments.
      looks.push(Math.round((Date.now() - begin) / MINUTE));
      return new Promise<void>((resolve) => (finish = resolve));
    },
    log: (_level, message) => void logged.push(message),
  });
  const pass = async (minutes: number) => {
    await vi.advanceTimersByTimeAsync(minutes * MINUTE);
  };
  schedule.start();
  schedule.start();
  await schedule.checkNow("while one runs");
  finish();
  await pass(29);
  await schedule.checkOnForeground("focus");
  void schedule.checkOnWindowsForeground("window-show");
  finish();
  await pass(30);
  void schedule.checkOnForeground("focus");
  finish();
  await pass(181);
  finish();
  schedule.stop();
  await pass(500);
  expect([looks, logged]).toEqual([
    [0, 29, 59, 240],
    ["startup", "window-show", "focus", "interval"].map((reason) => `[update-check] ${reason} failed`),
  ]);
});

test("a further start looks for updates when there is a window to come back to, not while it opens one", async () => {
  const settings = { MORVANE_PAGE_UPDATE_SERVERS: "http://127.0.0.1:1" };
  const { host } = hostForTest({ platform: "win32", settings });
  host.main.open();
  await host.bundles.check();
  const check = vi.spyOn(host.bundles, "check");
  const startAgain = async () => {
    await vi.advanceTimersByTimeAsync(60_000);
    await host.launches.arrived({ arguments: [], folder: "" });
    return check.mock.calls.length;
  };
  const looks = [await startAgain()];
  host.main.current?.destroy();
  looks.push(await startAgain());
  expect([looks, host.main.current?.closed]).toEqual([[1, 1], false]);
});

test.each([
  ["win32", ["window-show", "window-restore", "second-instance"]],
  ["darwin", []],
])("a window that comes back looks for updates on %s", (platform, expected) => {
  const looks: string[] = [];
  const controller = createWindowsUpdateForegroundController({
    platform,
    check: async (reason) => void looks.push(reason),
  });
  controller.handleWindowShow();
  controller.markHidden();
  controller.handleWindowShow();
  controller.handleWindowShow();
  controller.markMinimized();
  controller.handleWindowRestore();
  controller.markHidden();
  controller.reset();
  controller.handleWindowShow();
  controller.handleSecondInstance();
  expect(looks).toEqual(expected);
});
