export type PerformanceOperation = { begun: number };

/** Calls the listener with each new epoch. Metrics aren't collected yet, so there is none. */
export const onPerformanceEpochChanged = (_listener: (epoch: number | null) => void): (() => void) => {
  return () => {};
};

export const beginPerformanceOperation = (): PerformanceOperation => ({ begun: performance.now() });

export function finishPerformanceOperation(
  _name: string,
  _operation: PerformanceOperation,
  _properties: Record<string, string>,
): void {}

/** One more of what is counted. Without an operation nothing is. */
export function recordPerformanceCount(_measurement: string, _operation: PerformanceOperation | undefined): void {}
