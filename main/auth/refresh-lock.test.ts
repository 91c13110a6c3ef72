import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Page } from "#platform/shell.ts";
import { Scope } from "#shared/scope.ts";
import { RefreshLock } from "./refresh-lock.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const page = (): Page => ({ address: "", life: new Scope(), send: () => {} });

test("one lease at a time, in the order of asking, and only its holder ends it", async () => {
  const lock = new RefreshLock();
  const [first, second, third] = [page(), page(), page()];
  const order: string[] = [];
  const lease = await lock.acquire(first);
  const secondLease = lock.acquire(second).then((id) => (order.push("second"), id));
  void lock.acquire(third).then(() => order.push("third"));

  lock.release(second, lease);
  lock.release(first, "another");
  await vi.advanceTimersByTimeAsync(0);
  expect(order).toEqual([]);
  expect(lock.waitForSafeClose(second)).toBeUndefined();
  const safe = lock.waitForSafeClose(first);
  lock.release(first, lease);
  await safe;
  const lent = await secondLease;
  // It has given the lease back, so its end is not that of the second one.
  first.life.end();
  await vi.advanceTimersByTimeAsync(0);
  expect(order).toEqual(["second"]);
  lock.release(second, lent);
  await vi.advanceTimersByTimeAsync(0);
  expect(order).toEqual(["second", "third"]);
});

test("a page that goes, hangs or never gets its turn blocks nobody", async () => {
  const lock = new RefreshLock();
  const [closed, gone, hanging, last] = [page(), page(), page(), page()];
  await lock.acquire(closed);
  const neverGranted = expect(lock.acquire(gone)).rejects.toThrow("gone");
  const hangs = lock.acquire(hanging);
  gone.life.end();
  closed.life.end();
  await neverGranted;
  await hangs;
  const granted = lock.acquire(last);
  await vi.advanceTimersByTimeAsync(60_000);
  await granted;
  lock.dispose();
  await expect(lock.acquire(page())).rejects.toThrow("ending");
});
