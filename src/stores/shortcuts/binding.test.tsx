import { afterEach, expect, onTestFinished, test } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import {
  definitionOf,
  followShortcutsOfOtherWindows,
  formatBinding,
  matchesBinding,
  type ShortcutAction,
  useShortcutStore,
  validateBinding,
} from "./index.ts";
import { learnKeyboard } from "./keyboard-layout.ts";

afterEach(() => {
  globalThis.desktop = undefined;
});
const on = (platform: string) => void (globalThis.desktop = { platform } as DesktopBridge);

test.each([
  ["win32", { ctrlKey: true }, true],
  ["win32", { ctrlKey: true, metaKey: true }, false],
  ["darwin", { metaKey: true }, true],
  ["darwin", { ctrlKey: true }, false],
  ["darwin", { metaKey: true, shiftKey: true }, false],
])("on %s Enter with %o is the main modifier with Enter: %s", (platform, held, expected) => {
  on(platform);
  const none = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false };
  expect(matchesBinding({ code: "Enter", ...none, ...held }, { code: "Enter", primary: true })).toBe(expected);
});

test("what another window changes leaves those keys alone that the host keeps", () => {
  onTestFinished(followShortcutsOfOtherWindows());
  onTestFinished(() => useShortcutStore.setState({ chosen: {} }));
  useShortcutStore.setState({ chosen: { "toggle-main-window": { code: "F9" }, "new-session": { code: "F8" } } });
  dispatchEvent(new StorageEvent("storage", { key: STORAGE_KEYS.shortcuts }));
  expect(useShortcutStore.getState().chosen).toEqual({ "toggle-main-window": { code: "F9" } });
});

test("keys from outside the pages are taken only where they work", () => {
  onTestFinished(() => {
    useShortcutStore.setState({ chosen: {} });
    localStorage.clear();
  });
  const keys = definitionOf("toggle-main-window").defaultBinding;
  const tryIt = () => useShortcutStore.getState().setBinding("new-session", keys);
  const elsewhere = tryIt();
  useShortcutStore.setState({ chosen: { "toggle-main-window": keys } });
  expect([elsewhere, tryIt()]).toEqual([true, false]);
});

test("combinations are shown as the keyboard has them", () => {
  const bindings = [{ code: "Comma", primary: true, shift: true }, { code: "Escape" }, { code: "Digit7" }, null];
  const shown = ["darwin", "win32"].map((platform) => (on(platform), bindings.map(formatBinding)));
  expect(shown).toEqual([
    [["⌘", "⇧", ","], ["Esc"], ["7"], []],
    [["Ctrl", "Shift", ","], ["Esc"], ["7"], []],
  ]);
});

test("a German keyboard's keys are called as they are written on it, and its undo stays undo", async () => {
  const places = new Map([
    ["KeyY", "z"],
    ["KeyZ", "y"],
    ["Comma", ","],
  ]);
  onTestFinished(() => learnKeyboard({}));
  await learnKeyboard({ keyboard: { getLayoutMap: () => Promise.resolve(places) } });
  on("win32");
  const keys = ["KeyY", "KeyZ", "Comma", "F7"].map((code) => ({ code, primary: true }));
  expect(
    keys.map((binding) => [formatBinding(binding)[1], validateBinding(binding, definitionOf("new-session"))]),
  ).toEqual([
    ["Z", "reserved"],
    ["Y", null],
    [",", null],
    ["F7", null],
  ]);
});

test("keys with letters of another script are called as in every menu, and still copy and paste", async () => {
  const places = new Map([
    ["KeyC", "\u0441"],
    ["KeyB", "и"],
    ["Comma", "б"],
  ]);
  onTestFinished(() => learnKeyboard({}));
  await learnKeyboard({ keyboard: { getLayoutMap: () => Promise.resolve(places) } });
  on("win32");
  const keys = ["KeyC", "KeyB", "Comma"].map((code) => ({ code, primary: true }));
  expect(
    keys.map((binding) => [formatBinding(binding)[1], validateBinding(binding, definitionOf("new-session"))]),
  ).toEqual([
    ["C", "reserved"],
    ["B", null],
    [",", null],
  ]);
});

test.each<[string, ShortcutAction, object, string | null]>([
  ["win32", "send-message", { code: "KeyK", shift: true }, "requires-enter"],
  ["darwin", "stop-generation", { code: "Period", primary: true }, "requires-escape"],
  ["win32", "toggle-main-window", { code: "KeyK" }, "missing-modifier"],
  ["win32", "toggle-main-window", { code: "KeyK", shift: true }, "missing-modifier"],
  ["darwin", "new-session", { code: "KeyQ", primary: true }, "reserved"],
  ["win32", "new-session", { code: "KeyQ", primary: true }, null],
  ["win32", "new-session", { code: "F4", alt: true }, "reserved"],
  ["win32", "new-session", { code: "ArrowUp" }, "invalid"],
  ["win32", "new-session", { code: "Tab", shift: true }, "invalid"],
])("on %s, %s with %o: %s", (platform, id, binding, fault) => {
  on(platform);
  expect(validateBinding({ code: "", ...binding }, definitionOf(id))).toBe(fault);
});
