import { AsyncLocalStorage } from "node:async_hooks";
import { TestRunner, vi } from "vitest";

const beginner = new AsyncLocalStorage<ReturnType<typeof TestRunner.getCurrentTest>>();
const advance = vi.advanceTimersByTime.bind(vi);

// All test files of a process share its clocks, and whatever waits for a fact moves them on. What one test has left waiting
// would move those of the tests after it.
vi.advanceTimersByTime = (ms) => (beginner.getStore() === TestRunner.getCurrentTest() ? advance(ms) : vi);

/** Runs the current test, whose clocks nobody else moves. */
export const withOwnClocks = (run: () => Promise<void>): Promise<void> =>
  beginner.run(TestRunner.getCurrentTest(), run);
