import { beforeEach, expect, test } from "vitest";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { LocalHttpError, LocalServerError } from "#src/services/local-server/errors.ts";
import { diffNativeAppEdit } from "./app-edit.ts";
import { applyLocalSidebarAppPin, parsePins, readPins, writePins } from "./local-pins.ts";
import { keepsNoPins, migrateLocalAppPinsToServer } from "./pin-migration.ts";

beforeEach(() => localStorage.clear());
const appOf = (name: string) => ({ name, state: "running", display_name: "", icon_emoji: "" }) as DeviceApp;
const pins = (count: number) => Array.from({ length: count }, (_, at) => ({ name: `app-${at}`, pinnedAt: at + 1 }));

test("40 pins are kept, the newest first, and one more is refused", () => {
  const raw = JSON.stringify([...pins(45), { name: "app-44", pinnedAt: 99 }, { name: "odd", pinnedAt: "7" }, 3]);
  const read = parsePins(raw);
  expect([read.length, read[0], read.at(-1)?.name]).toEqual([40, { name: "app-44", pinnedAt: 45 }, "app-5"]);
  writePins("full", pins(40));
  expect(applyLocalSidebarAppPin("full", appOf("new"), true)).toBe("limit-reached");
  expect(applyLocalSidebarAppPin("full", appOf("app-3"), false)).toBe("unpinned");
  expect(readPins("full")).toHaveLength(39);
});

test.each<[string, unknown, string[], boolean]>([
  ["takes them in their order", undefined, ["app-0", "app-1", "app-2"], true],
  ["is full: what is unpinned later doesn't come back", new LocalServerError(99_003, ""), ["app-0", "app-1"], true],
  ["fails once: it is tried again at the next start", new Error("x"), ["app-0", "app-1", "app-2"], false],
  ["is too old for them", new LocalHttpError(404), ["app-0", "app-1"], false],
])("pins of this computer move to a device that %s", async (name, failure, asked, isDone) => {
  writePins(name, pins(3));
  const seen: string[] = [];
  const gateway = {
    setPinned: async (app: string) => {
      seen.push(app);
      if (app === "app-1" && failure) throw failure;
      return undefined;
    },
    patchApp: () => {},
  };
  const move = () =>
    migrateLocalAppPinsToServer(
      name,
      [0, 1, 2].map((at) => appOf(`app-${at}`)),
      gateway,
    );
  expect(await move()).toBe(isDone);
  expect(await move()).toBe(isDone);
  expect([seen, keepsNoPins(name)]).toEqual([asked, failure instanceof LocalHttpError]);
});

test("what is as it was by itself goes back to following the language", () => {
  const item = { display_name: "My pictures", description: "", icon_emoji: "", icon_image: "" };
  const defaults = { name: "Photos", description: "Pictures and videos" };
  const form = { name: "Photos", description: "Pictures and videos", icon: "", iconImage: "" };
  expect(diffNativeAppEdit(item, form, defaults)).toEqual({ display_name: "" });
  expect(diffNativeAppEdit(item, { ...form, name: " " }, defaults)).toEqual({});
  expect(diffNativeAppEdit({ ...item, display_name: "" }, form, defaults)).toEqual({});
});
