import { useEffect, useEffectEvent, useState } from "react";
import type { CreditSubscription } from "#src/services/billing/index.ts";
import { subscriptionLifecycle } from "#src/services/billing/lifecycle.ts";

const MINUTE_MS = 60_000;

/**
 * The time at which a plan is looked at. It moves on with each minute of the cloud's clock and at the plan's end, where
 * `refresh` is called once, also when the computer slept through it.
 */
export function useSubscriptionClock(subscription: CreditSubscription | null | undefined, refresh: () => void): number {
  const [now, setNow] = useState(Date.now);
  const onEnd = useEffectEvent(refresh);
  useEffect(() => {
    if (!subscription) return;
    const seenAt = (time: number) => {
      const { deadline, clock } = subscriptionLifecycle(subscription, time);
      return { clock, left: Number.isFinite(deadline) ? deadline - clock : Infinity };
    };
    let wasOver = seenAt(Date.now()).left <= 0;
    let timer: ReturnType<typeof setTimeout>;
    const tick = () => {
      clearTimeout(timer);
      const time = Date.now();
      const { clock, left } = seenAt(time);
      setNow(time);
      if (left <= 0 && !wasOver) {
        wasOver = true;
        onEnd();
      }
      const toMinute = MINUTE_MS - (clock % MINUTE_MS);
      timer = setTimeout(tick, Math.max(1, left > 0 ? Math.min(toMinute, left) : toMinute));
    };
    tick();
    addEventListener("focus", tick);
    return () => {
      clearTimeout(timer);
      removeEventListener("focus", tick);
    };
  }, [subscription]);
  return now;
}
