import { useCallback, useSyncExternalStore } from "react";

/** The widths of `theme.css`, for what can't be said in classes. */
export const BREAKPOINTS = { md: 768, lg: 1024, xl: 1280 } as const;

/** Whether the window is at least as wide as the named breakpoint. Where only the look changes, take a class. */
export function useBreakpoint(name: keyof typeof BREAKPOINTS): boolean {
  const condition = `(min-width: ${BREAKPOINTS[name]}px)`;
  const subscribe = useCallback(
    (changed: () => void) => {
      const query = matchMedia(condition);
      query.addEventListener("change", changed);
      return () => query.removeEventListener("change", changed);
    },
    [condition],
  );
  return useSyncExternalStore(subscribe, () => matchMedia(condition).matches);
}
