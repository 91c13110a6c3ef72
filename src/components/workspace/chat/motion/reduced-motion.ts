import { useSyncExternalStore } from "react";

const REDUCED = "(prefers-reduced-motion: reduce)";

const listeners = new Set<() => void>();
let query: MediaQueryList | undefined;
const tell = () => listeners.forEach((listener) => listener());

/** One look at the system's wish serves everything that moves. */
export function subscribeReducedMotion(notify: () => void): () => void {
  const own = () => notify();
  if (!listeners.size) {
    query = matchMedia(REDUCED);
    query.addEventListener("change", tell);
  }
  listeners.add(own);
  return () => {
    if (!listeners.delete(own) || listeners.size) return;
    query?.removeEventListener("change", tell);
    query = undefined;
  };
}

export const prefersReducedMotion = (): boolean => (query ?? matchMedia(REDUCED)).matches;

export const useReducedMotion = (): boolean => useSyncExternalStore(subscribeReducedMotion, prefersReducedMotion);
