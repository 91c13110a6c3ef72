import { expect, onTestFinished, test, vi } from "vitest";
import { again } from "./again.ts";

test("what is looked up again and again wakes the page together, rarely while nobody is there, and at once when they are back", () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const looked: string[] = [];
  const begun = performance.now();
  const look = (name: string) => () => void looked.push(`${name} ${Math.round((performance.now() - begun) / 1000)}`);
  const during = (seconds: number) => (vi.advanceTimersByTime(seconds * 1000), looked.splice(0));

  const ends = [again(5000, look("often"))];
  vi.advanceTimersByTime(2000);
  ends.push(again(10_000, look("seldom")));
  expect(during(18)).toEqual(["often 5", "often 10", "seldom 10", "often 15", "often 20", "seldom 20"]);

  during(90);
  window.dispatchEvent(new Event("pointermove"));
  expect(during(100)).toHaveLength(30);
  // Two minutes after the last touch.
  during(30);
  expect(during(80)).toHaveLength(6);
  window.dispatchEvent(new Event("keydown"));
  expect(looked.splice(0).length).toBeGreaterThan(0);
  expect(during(10)).toHaveLength(3);

  for (const end of ends) end();
  expect([during(100), vi.getTimerCount()]).toEqual([[], 0]);
});

test("what is looked up more often than all else keeps its time, and wakes the page no longer than it is there", () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const looked = { often: 0, seldom: 0 };
  const end = again(10_000, () => looked.seldom++);
  const endOften = again(1000, () => looked.often++);
  vi.advanceTimersByTime(10_000);
  expect(looked).toEqual({ often: 10, seldom: 1 });
  endOften();
  vi.advanceTimersByTime(10_000);
  expect(looked).toEqual({ often: 10, seldom: 2 });
  end();
  expect(vi.getTimerCount()).toBe(0);
});
