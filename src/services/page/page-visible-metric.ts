import * as performanceMetrics from "../performance-metrics/index.ts";

/** Reports how long a page takes to be seen, once for every epoch of the metrics. */
export function observePageVisibleMetric(
  page: () => string,
  {
    onPerformanceEpochChanged,
    beginPerformanceOperation,
    finishPerformanceOperation,
  }: Pick<
    typeof performanceMetrics,
    "onPerformanceEpochChanged" | "beginPerformanceOperation" | "finishPerformanceOperation"
  > = performanceMetrics,
): () => void {
  const frames = new Set<number>();
  const nextFrame = (then: () => void) => {
    const frame = requestAnimationFrame(() => {
      frames.delete(frame);
      then();
    });
    frames.add(frame);
  };
  const forget = onPerformanceEpochChanged((epoch) => {
    if (epoch === null) return;
    const operation = beginPerformanceOperation();
    nextFrame(() =>
      nextFrame(() => finishPerformanceOperation("page_visible", operation, { outcome: "success", page: page() })),
    );
  });
  return () => {
    forget();
    for (const frame of frames) cancelAnimationFrame(frame);
  };
}
