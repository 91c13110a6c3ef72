import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Scope } from "#shared/scope.ts";
import {
  beginPerformanceOperation,
  finishPerformanceOperation,
  onPerformanceEpochChanged,
  type PerformanceOperation,
} from "#src/services/performance-metrics/index.ts";
import { onSecondFrame } from "#src/services/performance-metrics/main-window.ts";

type Measured = { scope: string | undefined; isDone: boolean; operation: PerformanceOperation | undefined };

/** Measures how long a page takes until it has what it shows; once for each `scope`, such as a device. */
export function usePagePerformanceReady(page: string, ready: boolean, scope = page): void {
  const measured = useRef<Measured>({ scope: undefined, isDone: false, operation: undefined });
  const begin = useEffectEvent(() => {
    const isDone = measured.current.scope === scope && measured.current.isDone;
    measured.current = { scope, isDone, operation: isDone ? undefined : beginPerformanceOperation() };
  });
  const end = useEffectEvent((life: Scope) => {
    const { current } = measured;
    if (!ready || current.isDone || !current.operation) return;
    onSecondFrame(life, () => {
      current.isDone = true;
      finishPerformanceOperation("page_ready", current.operation, { outcome: "success", page });
    });
  });
  const [epoch, setEpoch] = useState<number | null>(null);
  useEffect(() => onPerformanceEpochChanged(setEpoch), []);
  const begun = `${epoch} ${scope}`;
  useEffect(() => {
    if (begun) begin();
  }, [begun]);
  const situation = `${begun} ${page} ${ready}`;
  useEffect(() => {
    const life = new Scope();
    if (situation) end(life);
    return () => life.end();
  }, [situation]);
}
