import { AsyncLocalStorage } from "node:async_hooks";
import { TestRunner, vi } from "vitest";

type Beginner = AsyncLocalStorage<ReturnType<typeof TestRunner.getCurrentTest>>;

/** All test files of a process share its clocks, and so does a module that was read anew meanwhile. */
const place: { [key: symbol]: Beginner | undefined } = globalThis;
const beginner = (place[Symbol.for("the test that has begun it")] ??= guardClocks());

/**
 * Whatever waits for a fact moves the clocks of its test on. What one test has left waiting would move those of the tests
 * after it.
 */
function guardClocks(): Beginner {
  const beginner: Beginner = new AsyncLocalStorage();
  const advance = vi.advanceTimersByTime.bind(vi);
  vi.advanceTimersByTime = (ms) => (beginner.getStore() === TestRunner.getCurrentTest() ? advance(ms) : vi);
  return beginner;
}

/** Runs the current test, whose clocks nobody else moves. */
export const withOwnClocks = (run: () => Promise<void>): Promise<void> =>
  beginner.run(TestRunner.getCurrentTest(), run);
