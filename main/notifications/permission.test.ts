import { afterEach, expect, test, vi } from "vitest";
import {
  createDesktopNotificationPermissions,
  noticeSender,
  READ_TIMEOUT_MS,
  REQUEST_TIMEOUT_MS,
} from "./permission.ts";

afterEach(() => void vi.useRealTimers());

type Callback = (status: unknown) => void;
/** macOS with a module whose answers the test gives. */
function play({ status = 0, answers = true, platform = "darwin", broken = false } = {}) {
  const asked: string[] = [];
  const later: Callback[] = [];
  const query = (name: string, decided: () => unknown) => (callback: Callback) => {
    asked.push(name);
    if (answers) callback(decided());
    else later.push(callback);
    return true;
  };
  let now = status;
  const module = {
    getNotificationPermission: query("read", () => now),
    requestNotificationPermission: query("request", () => (now = 2)),
  };
  const opened: string[] = [];
  const state: { bundle: string; opens: (address: string) => boolean } = {
    bundle: "com.morvane.tolv",
    opens: () => true,
  };
  const permissions = createDesktopNotificationPermissions({
    platform,
    appName: "Morvane Tolv",
    loadNative: () => {
      if (broken) throw new Error("no such module");
      return module;
    },
    openExternal: async (address) => (opened.push(address), state.opens(address)),
    bundleId: async () => state.bundle,
  });
  return { permissions, asked, later, opened, state };
}

test.each([
  [0, "not-determined"],
  [1, "denied"],
  [2, "granted"],
  [99, "unknown"],
])("the system's %j reads %s", async (status, reads) => {
  expect(await play({ status }).permissions.get()).toEqual({ status: reads, appName: "Morvane Tolv" });
});

test("the user is asked once, and only when the system has never asked", async () => {
  const fresh = play();
  const answers = await Promise.all([
    fresh.permissions.request(),
    fresh.permissions.request(),
    fresh.permissions.get(),
  ]);
  expect([answers.map(({ status }) => status), fresh.asked]).toEqual([
    ["granted", "granted", "granted"],
    ["read", "request"],
  ]);
  expect([(await fresh.permissions.request()).status, fresh.asked.length]).toEqual(["granted", 3]);
  const refused = play({ status: 1 });
  expect([(await refused.permissions.request()).status, refused.asked]).toEqual(["denied", ["read"]]);
});

test("a system that never answers, or without its module, is unknown, and a late answer changes nothing", async () => {
  vi.useFakeTimers();
  const { permissions, later } = play({ answers: false });
  const [one, other] = [permissions.get(), permissions.get()];
  await vi.advanceTimersByTimeAsync(READ_TIMEOUT_MS);
  expect([(await one).status, (await other).status, later.length]).toEqual(["unknown", "unknown", 1]);
  later[0]?.(2);
  const next = permissions.request();
  await vi.advanceTimersByTimeAsync(REQUEST_TIMEOUT_MS);
  expect((await next).status).toBe("unknown");
  expect((await play({ broken: true }).permissions.get()).status).toBe("unknown");
});

test("settings open at the first address that does; a bundle id that could change the address opens nothing", async () => {
  const { permissions, opened, state } = play();
  state.opens = (address) => !address.includes(".extension");
  expect([await permissions.openSettings(), opened.length]).toEqual([true, 2]);
  state.opens = () => true;
  expect([await permissions.openAppSettings(), opened.at(-1)]).toEqual([
    true,
    "x-apple.systempreferences:com.apple.Notifications-Settings.extension?id=com.morvane.tolv",
  ]);
  state.bundle = "a b&c";
  expect([await permissions.openAppSettings(), opened.length]).toEqual([false, 3]);
  const elsewhere = play({ platform: "win32", broken: true });
  expect([(await elsewhere.permissions.get()).status, await elsewhere.permissions.openSettings()]).toEqual([
    "unsupported",
    false,
  ]);
});

test("the settings of a Mac list notices under the browser that shows them", () => {
  const programs = [
    "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    "/usr/lib/chromium/chromium",
    undefined,
  ];
  expect(programs.map(noticeSender)).toEqual([
    { name: "Google Chrome", id: "com.google.Chrome" },
    undefined,
    undefined,
  ]);
});
