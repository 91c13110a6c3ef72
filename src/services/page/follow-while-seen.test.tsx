import { expect, onTestFinished, test, vi } from "vitest";
import { followWhileSeen } from "./follow-while-seen.ts";

test("one look follows the other while the page can be seen, and the first one back finds all that happened", async () => {
  vi.useFakeTimers();
  const isHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(false);
  onTestFinished(() => {
    vi.useRealTimers();
    isHidden.mockRestore();
  });
  const becomes = (seen: boolean) => {
    isHidden.mockReturnValue(!seen);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  let looks = 0;
  const during = async (ms: number) => {
    const before = looks;
    await vi.advanceTimersByTimeAsync(ms);
    return looks - before;
  };
  let answer = Promise.resolve<number | undefined>(1000);
  const end = followWhileSeen(() => (looks++, answer));
  expect([looks, await during(3500)]).toEqual([1, 3]);

  becomes(false);
  expect(await during(60_000)).toBe(0);
  becomes(true);
  expect([looks, await during(2500)]).toEqual([5, 2]);

  // While an answer is on its way nobody asks again, also not somebody who comes back.
  const slow = Promise.withResolvers<number | undefined>();
  answer = slow.promise;
  expect(await during(5000)).toBe(1);
  becomes(true);
  expect(await during(5000)).toBe(0);
  slow.resolve(1000);
  expect(await during(1500)).toBe(1);
  end();
  becomes(true);
  expect([await during(5000), vi.getTimerCount()]).toEqual([0, 0]);
});
