import { useEffect, useRef } from "react";

const HOVER_OPEN_DELAY_MS = 80;
const HOVER_CLOSE_DELAY_MS = 160;

/** Opens and closes by hovering, slowly enough that the pointer may cross other rows on its way. */
export function useHoverIntent<Value>(apply: (value: Value | undefined) => void) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return (value: Value | undefined) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => apply(value), value === undefined ? HOVER_CLOSE_DELAY_MS : HOVER_OPEN_DELAY_MS);
  };
}
