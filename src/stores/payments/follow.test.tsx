import { expect, onTestFinished, test, vi } from "vitest";
import { Scope } from "#shared/scope.ts";
import { followWhileVisible } from "./follow.ts";
import { providerWait } from "./provider-run.ts";

function follow(wait: (failed: number) => number, succeeds = () => true) {
  vi.useFakeTimers();
  const life = new Scope();
  onTestFinished(() => {
    life.end();
    vi.restoreAllMocks();
    vi.useRealTimers();
  });
  const begun = Date.now();
  const looks: number[] = [];
  followWhileVisible(life, {
    look: () => {
      looks.push((Date.now() - begun) / 1000);
      return Promise.resolve(succeeds());
    },
    wait,
  });
  const show = (state: DocumentVisibilityState) => {
    vi.spyOn(document, "visibilityState", "get").mockReturnValue(state);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  return { looks, show };
}

test("a hidden window asks nothing, and once when it shows again", async () => {
  const { looks, show } = follow(() => 3000);
  await vi.advanceTimersByTimeAsync(6500);
  show("hidden");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(looks).toEqual([3, 6]);
  show("visible");
  window.dispatchEvent(new Event("focus"));
  await vi.advanceTimersByTimeAsync(0);
  expect(looks).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(3000);
  expect(looks).toHaveLength(4);
});

test("looks that fail get rarer, and an answer makes them as frequent as before", async () => {
  let succeeds = false;
  const { looks } = follow(providerWait(performance.now()), () => succeeds);
  await vi.advanceTimersByTimeAsync(75_000);
  expect(looks).toEqual([3, 9, 21, 45, 75]);
  succeeds = true;
  await vi.advanceTimersByTimeAsync(33_000);
  expect(looks.slice(5)).toEqual([105, 108]);
});
