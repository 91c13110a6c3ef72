import { useCallback, useLayoutEffect, useRef, useState } from "react";

type Kept = { value: object; text: string };

/**
 * Answers the object of an earlier rendering as long as the new one says the same. So the rows of a list whose records
 * are made anew for each rendering are drawn again only when theirs has changed.
 */
export function useSteady(): <T extends object>(key: string, next: T) => T {
  const [kept] = useState(() => new Map<string, Kept>());
  return (key, next) => {
    const before = kept.get(key);
    if (before?.value === next) return next;
    const text = JSON.stringify(next);
    if (before?.text === text) return before.value as typeof next;
    kept.set(key, { value: next, text });
    return next;
  };
}

/** Always the same function, which does what that of the last rendering does. Not for use while rendering. */
export function useSteadyAction<Args extends unknown[]>(action: (...args: Args) => void): (...args: Args) => void {
  const last = useRef(action);
  useLayoutEffect(() => {
    last.current = action;
  });
  return useCallback((...args) => last.current(...args), []);
}
