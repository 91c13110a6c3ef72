import { useEffect, useState } from "react";

export const prefersReducedMotion = (): boolean => matchMedia("(prefers-reduced-motion: reduce)").matches;

/** Whether something is still to be drawn: while open, and after that for as long as it takes to go away. */
export function usePresence(open: boolean, exitMs: number): boolean {
  const [leaving, setLeaving] = useState(open);
  if (open && !leaving) setLeaving(true);
  useEffect(() => {
    if (open || !leaving) return;
    const timer = setTimeout(() => setLeaving(false), prefersReducedMotion() ? 0 : exitMs);
    return () => clearTimeout(timer);
  }, [open, leaving, exitMs]);
  return open || leaving;
}
