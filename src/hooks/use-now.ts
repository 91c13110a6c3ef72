import { useEffect, useState } from "react";
import { runClock } from "#src/utils/clock.ts";

/** The time of this computer, as often as a text needs it. It stands still while nobody does. */
export function useNow(everyMs: number, isNeeded = true): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => (isNeeded ? runClock(everyMs, () => setNow(Date.now())) : undefined), [everyMs, isNeeded]);
  return now;
}
