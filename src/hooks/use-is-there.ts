import { useCallback, useEffect, useRef } from "react";

/**
 * Tells whether this part of the page is still there when an answer comes to what a press began. Where the account must be
 * the same, too: `standingNow(isThere)`.
 */
export function useIsThere(): () => boolean {
  const isThere = useRef(false);
  useEffect(() => {
    isThere.current = true;
    return () => void (isThere.current = false);
  }, []);
  return useCallback(() => isThere.current, []);
}
