import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useIsSceneKept } from "./kept-scene.ts";

const MINUTE = 60_000;

test("the office's picture goes when nobody has seen it for ten minutes, also behind a page that is hidden, and comes back", () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(false);
  onTestFinished(() => hidden.mockRestore());
  const { result, rerender, unmount } = renderHook(({ isActive }) => useIsSceneKept(isActive), {
    initialProps: { isActive: true },
  });
  onTestFinished(unmount);
  const after = (minutes: number) => {
    act(() => void vi.advanceTimersByTime(minutes * MINUTE));
    return result.current;
  };
  const hide = (isHidden: boolean) => {
    hidden.mockReturnValue(isHidden);
    act(() => void document.dispatchEvent(new Event("visibilitychange")));
  };
  expect(after(30)).toBe(true);
  rerender({ isActive: false });
  expect([after(9), after(2)]).toEqual([true, false]);
  rerender({ isActive: true });
  expect(result.current).toBe(true);
  rerender({ isActive: false });
  expect([true, false, true, false].map((isHidden) => (hide(isHidden), after(3)))).toEqual([true, true, true, false]);
  rerender({ isActive: true });
  hide(true);
  expect([after(9), after(2)]).toEqual([true, false]);
  hide(false);
  expect(result.current).toBe(true);
});
