import { useSyncExternalStore } from "react";

let query: MediaQueryList | undefined;
/** One look at the system's wish serves everything that moves. */
const wish = () => (query ??= matchMedia("(prefers-reduced-motion: reduce)"));

export const prefersReducedMotion = (): boolean => wish().matches;

export function subscribeReducedMotion(listener: () => void): () => void {
  const followed = wish();
  followed.addEventListener("change", listener);
  return () => followed.removeEventListener("change", listener);
}

export const useReducedMotion = (): boolean => useSyncExternalStore(subscribeReducedMotion, prefersReducedMotion);
