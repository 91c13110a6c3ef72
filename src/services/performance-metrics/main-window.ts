import { Scope } from "#shared/scope.ts";
import { onPerformanceEpochChanged, recordPerformanceDuration, recordPerformanceMeasurement } from "./index.ts";

const MOST_AT_ONCE = 100;

/** When the next frame but one is drawn, what stands now can be seen. */
export function onSecondFrame(life: Scope, then: () => void): void {
  let frame = requestAnimationFrame(() => (frame = requestAnimationFrame(then)));
  life.add(() => cancelAnimationFrame(frame));
}

function observeLongTasks(life: Scope, epoch: number): void {
  if (!globalThis.PerformanceObserver?.supportedEntryTypes.includes("longtask")) return;
  const observer = new PerformanceObserver((list) => {
    const entries = list.getEntries().slice(0, MOST_AT_ONCE);
    if (entries.length === 0) return;
    const duration = entries.reduce((sum, entry) => sum + Math.max(0, entry.duration), 0);
    recordPerformanceMeasurement("renderer_long_task_count", entries.length, undefined, epoch);
    recordPerformanceMeasurement("renderer_long_task_duration", duration, undefined, epoch);
  });
  observer.observe({ type: "longtask" });
  life.add(() => observer.disconnect());
}

/** What only the main window measures, anew in each epoch. */
export function startMainWindowMetrics(): () => void {
  let life = new Scope();
  const off = onPerformanceEpochChanged((epoch) => {
    life.end();
    life = new Scope();
    if (epoch === null) return;
    const begun = performance.now();
    onSecondFrame(life, () =>
      recordPerformanceDuration("authorized_ready", performance.now() - begun, undefined, epoch),
    );
    observeLongTasks(life, epoch);
  });
  return () => {
    off();
    life.end();
  };
}
