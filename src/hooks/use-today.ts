import { useSyncExternalStore } from "react";

const startOfDay = (daysAhead = 0): number => {
  const day = new Date();
  day.setHours(0, 0, 0, 0);
  day.setDate(day.getDate() + daysAhead);
  return day.getTime();
};

const listeners = new Set<() => void>();
let midnight: ReturnType<typeof setTimeout> | undefined;

function turnDay(): void {
  midnight = setTimeout(
    () => {
      turnDay();
      for (const listener of listeners) listener();
    },
    startOfDay(1) - Date.now(),
  );
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  if (listeners.size === 1) turnDay();
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearTimeout(midnight);
  };
}

/** When today began: what times are told against. It changes at midnight. */
export const useToday = (): number => useSyncExternalStore(subscribe, () => startOfDay());
