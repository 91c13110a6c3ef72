import { expect, test } from "vitest";
import {
  checkHotkey,
  compactShortcut,
  createHotkeyDetector,
  defaultHotkeyPlan,
  effectiveHotkeyBindings,
  hotkeyBindingFromCombo,
} from "./hotkeys.ts";

const held = { ctrl: true, shift: true, alt: false, meta: false };

test("a binding that can't be heard gives way to the default of the system", () => {
  const unknown = { code: "F12", primary: true };
  expect(effectiveHotkeyBindings("win32", { pause: unknown }).pause).toEqual({
    code: "F7",
    primary: true,
    shift: true,
  });
  expect(effectiveHotkeyBindings("darwin", {}).pause).toEqual({ code: "KeyP", control: true, shift: true });
  expect(hotkeyBindingFromCombo("linux", { key: 99, modifiers: held }).code).toBe("VC99");
});

test.each([
  [{ code: "KeyB" }, "missing-modifier"],
  [{ code: "F12", primary: true }, "invalid"],
  ["KeyB", "invalid"],
  [{ code: "F8", control: true, shift: true }, "conflict"],
  [{ code: "KeyB", primary: true }, undefined],
  [null, undefined],
])("the pause on %j", (binding, error) => {
  expect(checkHotkey("linux", {}, "pause", binding).error).toBe(error);
});

test("held keys count once, and only with exactly their modifiers", () => {
  const detector = createHotkeyDetector(defaultHotkeyPlan("linux"));
  const press = (key: number, modifiers = held) => detector.keydown(key, modifiers);
  expect([press(65), press(65), press(66), press(66, { ...held, alt: true })]).toEqual([
    "pause-toggle",
    undefined,
    "explicit-capture",
    undefined,
  ]);
  detector.keyup(65);
  expect([press(65, { ...held, alt: true }), press(65)]).toEqual([undefined, "pause-toggle"]);
  expect([
    compactShortcut(46, held),
    compactShortcut(30, { ...held, ctrl: false }),
    compactShortcut(2, { ...held, alt: true, meta: true }),
  ]).toEqual(["[Ctrl+C]", undefined, "[Ctrl+Alt+Meta+1]"]);
});
