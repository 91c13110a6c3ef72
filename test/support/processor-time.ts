/** How long the processor works on it, in milliseconds. Holds on a busy computer, where the clock says nothing. */
export function processorTime(work: () => unknown): number {
  const before = process.threadCpuUsage();
  work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1000;
}
