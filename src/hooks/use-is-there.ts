import { useCallback, useEffect, useRef } from "react";

/** What a part of the page shows by the time that something ends; nothing once it has gone. */
export function useShown<Value>(value: Value): () => Value | undefined {
  const shown = useRef<Value>(undefined);
  useEffect(() => {
    shown.current = value;
    return () => void (shown.current = undefined);
  }, [value]);
  return useCallback(() => shown.current, []);
}

/**
 * Tells whether this part of the page is still there when an answer comes to what a press began. Where the account must be
 * the same, too: `standingNow(isThere)`.
 */
export function useIsThere(): () => boolean {
  const shown = useShown(true);
  return useCallback(() => shown() === true, [shown]);
}
