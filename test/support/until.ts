import { TestRunner, vi } from "vitest";

/**
 * Waits for a fact. On a busy computer that can take much longer than a second. A wait that nobody needs any more ends
 * with its test: going on, it would move the faked clocks of the tests that come after it in the same process.
 */
export async function until(fact: () => unknown): Promise<unknown> {
  const test = TestRunner.getCurrentTest();
  const isOver = () => TestRunner.getCurrentTest() !== test;
  const found = await vi.waitUntil(() => isOver() || fact(), { timeout: 60_000, interval: 5 });
  // What waited for it belongs to its test, too, and does nothing more.
  return isOver() ? new Promise(() => {}) : found;
}
