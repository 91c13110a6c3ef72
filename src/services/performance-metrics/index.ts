import { Listeners } from "#shared/listeners.ts";
import type {
  PerformanceAttributes,
  PerformanceMeasurement,
  PerformanceMetricsSnapshot,
  PerformanceOperationName,
} from "#shared/diagnostics/performance-report.ts";
import { desktop } from "../../utils/desktop.ts";

/** Something that is being measured. Its end counts only in the epoch in which it began. */
export type PerformanceOperation = { begun: number; epoch: number };

const MOST_LISTENERS = 100;
/** Nobody is told of a measurement that failed. */
const listeners = new Listeners<[epoch: number | null]>(() => {});
let snapshot: PerformanceMetricsSnapshot = { active: false, epoch: null, revision: -1 };
let following: unknown;

/** From the first use on, the page follows whether anything is measured. */
function follow(): void {
  const host = desktop()?.performanceMetrics;
  if (!host || following === host) return;
  following = host;
  snapshot = { active: false, epoch: null, revision: -1 };
  host.onChanged?.(apply);
  host.get?.().then(apply, () => {});
}

function apply(next: PerformanceMetricsSnapshot): void {
  if (next.revision <= snapshot.revision) return;
  const before = snapshot.epoch;
  snapshot = next;
  if (next.epoch !== before) listeners.tell(next.epoch);
}

/** Undefined while nothing is measured: the user hasn't agreed. */
export function performanceEpoch(): number | null {
  follow();
  return snapshot.epoch;
}

/** Calls the listener at once, and with each new epoch. */
export function onPerformanceEpochChanged(listener: (epoch: number | null) => void): () => void {
  follow();
  if (listeners.size >= MOST_LISTENERS) return () => {};
  const off = listeners.add(listener);
  try {
    listener(snapshot.epoch);
  } catch {
    off();
  }
  return off;
}

export function beginPerformanceOperation(): PerformanceOperation | undefined {
  const epoch = performanceEpoch();
  return epoch === null ? undefined : { begun: performance.now(), epoch };
}

/** What can't be told is left out by the page object and by the host, which read it anew. */
export function recordPerformanceDuration(
  operation: PerformanceOperationName,
  durationMs: number,
  attributes?: PerformanceAttributes,
  epoch = performanceEpoch(),
): void {
  if (epoch === null || epoch !== performanceEpoch()) return;
  desktop()?.performanceMetrics?.record?.({ operation, durationMs, epoch, ...(attributes && { attributes }) });
}

export function recordPerformanceMeasurement(
  measurement: PerformanceMeasurement,
  value: number,
  attributes: PerformanceAttributes | undefined,
  epoch: number,
): void {
  if (epoch !== performanceEpoch()) return;
  desktop()?.performanceMetrics?.record?.({ measurement, value, epoch, ...(attributes && { attributes }) });
}

export function finishPerformanceOperation(
  name: PerformanceOperationName,
  operation: PerformanceOperation | undefined,
  attributes?: PerformanceAttributes,
): void {
  if (operation) recordPerformanceDuration(name, performance.now() - operation.begun, attributes, operation.epoch);
}

/** One more of what is counted. */
export function recordPerformanceCount(
  measurement: PerformanceMeasurement,
  operation: PerformanceOperation | undefined,
  attributes?: PerformanceAttributes,
): void {
  if (operation) recordPerformanceMeasurement(measurement, 1, attributes, operation.epoch);
}
