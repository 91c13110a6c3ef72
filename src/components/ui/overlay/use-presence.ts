import { useCallback, useEffect, useState } from "react";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";

/**
 * Whether something is still to be drawn: while open, and after that for as long as it takes to go away, at most
 * `exitMs`. Its exit animation can end that earlier.
 */
export function usePresence(open: boolean, exitMs: number): { present: boolean; end: () => void } {
  const [leaving, setLeaving] = useState(open);
  if (open && !leaving) setLeaving(true);
  const end = useCallback(() => setLeaving(false), []);
  useEffect(() => {
    if (open || !leaving) return;
    const timer = setTimeout(end, prefersReducedMotion() ? 0 : exitMs);
    return () => clearTimeout(timer);
  }, [open, leaving, exitMs, end]);
  return { present: open || leaving, end };
}
