import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { wallTimer } from "./wall-timer.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

test("a wait ends soon after the computer has slept through it, and no clock that is set back makes it longer", () => {
  let wall = 1_000_000;
  const ended: string[] = [];
  wallTimer(
    () => ended.push("slept"),
    60_000,
    () => wall,
  );
  wall += 3_600_000;
  vi.advanceTimersByTime(5000);
  expect(ended).toEqual(["slept"]);
  wallTimer(
    () => ended.push("set back"),
    60_000,
    () => wall,
  );
  wall -= 3_600_000;
  vi.advanceTimersByTime(59_999);
  expect(ended).toEqual(["slept"]);
  vi.advanceTimersByTime(1);
  expect(ended).toEqual(["slept", "set back"]);
  wallTimer(
    () => ended.push("ended"),
    10,
    () => wall,
  )();
  vi.advanceTimersByTime(60_000);
  expect(ended).toEqual(["slept", "set back"]);
});
