import { clearInterval, setInterval } from "node:timers";
import { TestRunner, vi } from "vitest";

const EVERY_MS = 5;
const PATIENCE_MS = 120_000;
// A test can have clocks of its own.
const now = performance.now.bind(performance);

/**
 * Waits for a fact. On a busy computer that can take much longer than a second. Where a test has its own clocks, they go on
 * meanwhile. A wait that nobody needs any more ends with its test: it moves no clock of the tests that come after it in the
 * same process, and what waited for it does nothing more.
 */
export function until<Fact>(fact: () => Fact): Promise<NonNullable<Awaited<Fact>>> {
  const test = TestRunner.getCurrentTest();
  const isOver = () => TestRunner.getCurrentTest() !== test;
  const late = new Error("What was waited for hasn't come");
  const latest = now() + PATIENCE_MS;
  return new Promise((resolve, reject) => {
    let isAsked = false;
    const look = async () => {
      if (isOver()) return clearInterval(timer);
      if (vi.isFakeTimers()) vi.advanceTimersByTime(EVERY_MS);
      // A fact that never answers doesn't come either.
      if (isAsked && now() >= latest) throw late;
      if (isAsked) return;
      isAsked = true;
      const found = await fact();
      isAsked = false;
      if (!found && now() < latest) return;
      clearInterval(timer);
      if (isOver()) return;
      if (found) resolve(found);
      else reject(late);
    };
    const begin = () =>
      void look().catch((error: Error) => {
        clearInterval(timer);
        reject(error);
      });
    const timer = setInterval(begin, EVERY_MS);
    begin();
  });
}
