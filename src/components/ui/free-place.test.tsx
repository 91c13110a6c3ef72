import { expect, onTestFinished, test, vi } from "vitest";
import { followHands, whenHandsRest } from "./free-place.ts";

test("notices wait in their order while somebody writes or drags, and not for ever", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(followHands());
  const shown: string[] = [];
  const show = (name: string) => whenHandsRest(() => shown.push(name));
  const tell = (event: Event) => document.body.dispatchEvent(event);
  const bubbles = { bubbles: true };
  show("at once");
  tell(new Event("input", bubbles));
  show("first");
  show("second");
  expect(shown).toEqual(["at once"]);
  // Whoever ends with Enter waits for what comes of it.
  tell(new KeyboardEvent("keydown", { key: "Enter", ...bubbles }));
  vi.advanceTimersByTime(100);
  expect(shown).toEqual(["at once", "first", "second"]);

  tell(new Event("dragover", bubbles));
  show("dropped");
  vi.advanceTimersByTime(7000);
  expect(shown).not.toContain("dropped");
  vi.advanceTimersByTime(1100);
  expect(shown.at(-1)).toBe("dropped");
});
