import { afterEach, expect, test } from "vitest";
import { CONFIRM_DIALOG_Z, OVERLAY_LAYER_BANDS } from "./layers.ts";
import { isOverlayOpen, isTopOverlay, registerOverlay, unregisterOverlay } from "./overlay-stack.ts";

const open = new Set<number>();
const register = (...args: Parameters<typeof registerOverlay>) => {
  const z = registerOverlay(...args);
  open.add(z);
  return z;
};
const release = (z: number, options?: Parameters<typeof unregisterOverlay>[1]) => {
  unregisterOverlay(z, options);
  open.delete(z);
};
afterEach(() => {
  for (const z of open) release(z);
  expect(isOverlayOpen()).toBe(false);
});

test("every new dialog or drawer stands above all that is open, and the values start over at the end", () => {
  const first = register();
  const drawer = register(undefined, "drawer");
  const second = register();
  expect([first < drawer, drawer < second, isTopOverlay(second), isTopOverlay(drawer)]).toEqual([
    true,
    true,
    true,
    false,
  ]);
  release(second);
  expect(isTopOverlay(drawer)).toBe(true);
  release(drawer);
  release(first);
  expect(register()).toBe(first);
});

test("what is only seen never takes the keyboard, wherever it stands", () => {
  const dialog = register();
  const floater = register(undefined, "nonmodal", { keyboardOwner: false });
  expect([floater < dialog, isTopOverlay(dialog), isTopOverlay(floater)]).toEqual([true, true, false]);
  const above = register(undefined, "modal", { keyboardOwner: false });
  expect([above > dialog, isTopOverlay(dialog)]).toEqual([true, true]);
});

test("a release that doesn't match, or comes twice, leaves the others alone", () => {
  const z = register(CONFIRM_DIALOG_Z + 1);
  expect(register(CONFIRM_DIALOG_Z + 1)).toBe(z);
  expect(register(1234)).not.toBe(1234);
  unregisterOverlay(z, { keyboardOwner: false });
  unregisterOverlay(z);
  expect(registerOverlay(CONFIRM_DIALOG_Z + 1)).toBe(z);
  unregisterOverlay(z);
  unregisterOverlay(z);
  unregisterOverlay(z);
  expect(isTopOverlay(z)).toBe(false);
});

test("a full nonmodal band refuses, and takes the one value that becomes free", () => {
  const { start, end } = OVERLAY_LAYER_BANDS.nonmodal;
  const taken = Array.from({ length: end - start }, () => register(undefined, "nonmodal"));
  expect([taken[0], taken.at(-1)]).toEqual([start + 1, end]);
  expect(() => registerOverlay(undefined, "nonmodal")).toThrow(
    new RangeError("[overlay-stack] nonmodal layer band is exhausted"),
  );
  release(start + 7);
  expect(register(undefined, "nonmodal")).toBe(start + 7);
});
