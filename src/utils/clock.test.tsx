import { expect, onTestFinished, test, vi } from "vitest";
import { runClock } from "./clock.ts";

test("a clock tells the time at once, rests while nobody sees the page, and is right when they come back", () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(false);
  onTestFinished(() => hidden.mockRestore());
  onTestFinished(() => void vi.useRealTimers());
  const tick = vi.fn();
  const ticksIn = (seconds: number) => {
    tick.mockClear();
    vi.advanceTimersByTime(seconds * 1000);
    return tick.mock.calls.length;
  };
  const turn = (isHidden: boolean) => {
    hidden.mockReturnValue(isHidden);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  const end = runClock(1000, tick);
  expect([tick.mock.calls.length, ticksIn(3)]).toEqual([1, 3]);
  turn(true);
  expect(ticksIn(60)).toBe(0);
  turn(false);
  expect([tick.mock.calls.length, ticksIn(2)]).toEqual([1, 2]);
  end();
  expect([ticksIn(5), vi.getTimerCount()]).toEqual([0, 0]);
});
