import { useEffect, useEffectEvent, useRef } from "react";

/** Today grows while it is read. */
const LOOK_AGAIN_MS = 5000;

/** Calls back some time after more was noted, once for all that came meanwhile. */
export function useFollowedDay(eventCount: number | undefined, onMore: () => void): void {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const seen = useRef(eventCount);
  const onDue = useEffectEvent(onMore);
  useEffect(() => {
    if (seen.current === eventCount) return;
    seen.current = eventCount;
    timer.current ??= setTimeout(() => {
      timer.current = undefined;
      onDue();
    }, LOOK_AGAIN_MS);
  }, [eventCount]);
  useEffect(
    () => () => {
      clearTimeout(timer.current);
      timer.current = undefined;
    },
    [],
  );
}
