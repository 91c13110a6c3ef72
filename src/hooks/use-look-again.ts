import { useEffect, useEffectEvent } from "react";
import { whileSeen } from "#src/services/page/on-return.ts";

/**
 * Looks something up again and again for as long as a time is given: while the page can be seen, at once when somebody comes
 * back to it, and more rarely while nobody touches anything.
 */
export function useLookAgain(everyMs: number | false, look: () => void): void {
  const onLook = useEffectEvent(look);
  useEffect(() => (everyMs === false ? undefined : whileSeen(() => onLook(), { everyMs })), [everyMs]);
}
