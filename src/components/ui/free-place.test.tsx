import { expect, onTestFinished, test, vi } from "vitest";
import { followHands, makeRoom, whenHandsRest } from "./free-place.ts";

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

  const drag = (ms: number) => {
    for (let passed = 0; passed < ms; passed += 350) {
      tell(new Event("dragover", bubbles));
      vi.advanceTimersByTime(350);
    }
  };
  drag(350);
  show("dropped");
  drag(7000);
  expect(shown).not.toContain("dropped");
  drag(1400);
  expect(shown.at(-1)).toBe("dropped");
});

test("a list that its last notice has left asks for no room", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const list = document.createElement("ol");
  list.dataset["sonnerToaster"] = "";
  document.body.append(list);
  onTestFinished(() => list.remove());
  const move = vi.fn();
  onTestFinished(makeRoom(move));
  expect(() => vi.advanceTimersByTime(2000)).not.toThrow();
  expect(move).not.toHaveBeenCalled();
});
