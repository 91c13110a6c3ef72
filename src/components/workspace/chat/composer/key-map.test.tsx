import { expect, test } from "vitest";
import { composerKeyAction } from "./key-map.ts";

const enter = { code: "Enter", primary: false, control: false, alt: false, shift: false };
const press = (key: string, more: object = {}) => ({
  key,
  code: key,
  keyCode: 0,
  ctrlKey: false,
  metaKey: false,
  altKey: false,
  shiftKey: false,
  isComposing: false,
  ...more,
});
const idle = { isTurnRunning: false, hasSuggestions: false, sendBinding: enter };

test.each([
  ["Enter", press("Enter"), idle, "send"],
  ["Enter of the number pad", press("Enter", { code: "NumpadEnter" }), idle, "send"],
  ["Shift and Enter", press("Enter", { shiftKey: true }), idle, undefined],
  ["Enter that confirms a composed word", press("Enter", { isComposing: true }), idle, undefined],
  ["the same in Safari", press("Enter", { keyCode: 229 }), idle, undefined],
  [
    "Ctrl and Enter beside a running turn",
    press("Enter", { ctrlKey: true }),
    { ...idle, isTurnRunning: true },
    "steer",
  ],
  [
    "the same, although it is bound to sending",
    press("Enter", { ctrlKey: true }),
    { ...idle, isTurnRunning: true, sendBinding: { ...enter, primary: true } },
    "steer",
  ],
  ["the arrow up", press("ArrowUp"), idle, undefined],
  ["the arrow up with suggestions", press("ArrowUp"), { ...idle, hasSuggestions: true }, "lastSuggestion"],
  ["Tab with suggestions", press("Tab"), { ...idle, hasSuggestions: true }, "firstSuggestion"],
  ["Shift and Tab", press("Tab", { shiftKey: true }), { ...idle, hasSuggestions: true }, undefined],
] as const)("%s", (_, event, situation, action) => {
  expect(composerKeyAction(event, situation)).toBe(action);
});
