import { useEffect, useEffectEvent, useState } from "react";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { again } from "#src/services/page/again.ts";
import { runClock } from "#src/utils/clock.ts";

export type WakePhase = "pending" | "crashed" | "broken" | "updating" | "stopped" | "waking" | "mount";

const PROBE_INTERVAL_MS = 1500;
const TICK_MS = 500;
const PATIENCE_WITH_WAKING = 12_000;

/** Whether an app can be shown, or what keeps it from that. */
export function wakePhaseOf(app: Pick<DeviceApp, "effective_state" | "maintenance"> | undefined): WakePhase {
  const state = app?.effective_state;
  if (state === "generating") return "pending";
  if (state === "crashed" || state === "broken") return state;
  if (app?.maintenance && state !== "running") return "updating";
  if (state === "stopped") return "stopped";
  return state === "parked" ? "waking" : "mount";
}

/** While an app wakes, is updated or is being made, this looks again until it can be shown. */
export function useAppWakeGate(
  app: DeviceApp | undefined,
  reload: () => Promise<void>,
  /** Touches the app, by which the device wakes it. */
  wake: (signal: AbortSignal) => Promise<unknown>,
  /** An app that nobody looks at may sleep. */
  isActive: boolean,
): { phase: WakePhase; elapsedMs: number } {
  const phase = wakePhaseOf(app);
  const [elapsed, setElapsed] = useState({ phase, ms: 0 });
  const waits = isActive && (phase === "waking" || phase === "updating" || phase === "pending");
  const onCycle = useEffectEvent(async (isOver: () => boolean) => {
    if (phase === "waking") await wake(AbortSignal.timeout(PATIENCE_WITH_WAKING)).catch(() => {});
    if (!isOver()) await reload();
  });
  useEffect(() => {
    if (!waits) return undefined;
    const begun = performance.now();
    const { isOver, end } = ownLife();
    let running = false;
    const cycle = async () => {
      if (running) return;
      running = true;
      await onCycle(isOver);
      running = false;
    };
    void cycle();
    const ends = [
      end,
      again(PROBE_INTERVAL_MS, () => void cycle()),
      runClock(TICK_MS, () => setElapsed({ phase, ms: Math.floor(performance.now() - begun) })),
    ];
    return () => ends.forEach((end) => end());
  }, [phase, waits]);
  return { phase, elapsedMs: waits && elapsed.phase === phase ? elapsed.ms : 0 };
}
