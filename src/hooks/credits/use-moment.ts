import { useEffect, useEffectEvent } from "react";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";

const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Calls `then` when the next of some moments comes while the page is open. They are told in the cloud's time. */
export function useMoment(times: readonly number[] | undefined, then: () => void): void {
  const act = useEffectEvent(then);
  useEffect(() => {
    const now = () => Date.now() + cloudClockAhead() * 1000;
    const next = Math.min(...(times ?? []).filter((time) => time > now()));
    if (!Number.isFinite(next)) return;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      const left = next - now();
      timer = setTimeout(() => (next > now() ? wait() : act()), Math.min(left, LONGEST_TIMER_MS));
    };
    wait();
    return () => clearTimeout(timer);
  }, [times]);
}
