import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useToday } from "./use-today.ts";

test("a computer that slept over midnight shows the new day within a minute", () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 9, 20) });
  onTestFinished(() => void vi.useRealTimers());
  const { result, unmount } = renderHook(useToday);
  expect(result.current).toBe(new Date(2026, 2, 9).getTime());
  // The clock goes on in its sleep, and the timers don't.
  vi.setSystemTime(new Date(2026, 2, 10, 8));
  act(() => void vi.advanceTimersByTime(60_000));
  expect(result.current).toBe(new Date(2026, 2, 10).getTime());
  unmount();
  expect(vi.getTimerCount()).toBe(0);
});
