import type { Page } from "playwright-core";

/** How long the processor works on it, in milliseconds. Holds on a busy computer, where the clock says nothing. */
export function processorTime(work: () => unknown): number {
  const before = process.threadCpuUsage();
  work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1000;
}

/** What a page has made the processor do since the last time, in milliseconds. */
export async function workOf(page: Page): Promise<() => Promise<number>> {
  const inspector = await page.context().newCDPSession(page);
  await inspector.send("Performance.enable", { timeDomain: "threadTicks" });
  let before = 0;
  return async () => {
    const { metrics } = await inspector.send("Performance.getMetrics");
    const now = (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1000;
    const work = now - before;
    before = now;
    return work;
  };
}
