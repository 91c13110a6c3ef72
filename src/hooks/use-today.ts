import { useSyncExternalStore } from "react";
import { Listeners } from "#shared/listeners.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";

/** Timers stand still while the computer sleeps, so one that is to end at midnight may end hours later. */
const LOOK_AGAIN_MS = 60_000;

const listeners = new Listeners();
let nextLook: ReturnType<typeof setTimeout> | undefined;

function followDay(): void {
  nextLook = setTimeout(
    () => {
      followDay();
      listeners.tell();
    },
    Math.min(startOfDay(Date.now(), 1) - Date.now(), LOOK_AGAIN_MS),
  );
}

function subscribe(listener: () => void): () => void {
  const off = listeners.add(listener);
  if (listeners.size === 1) followDay();
  return () => {
    off();
    if (listeners.size === 0) clearTimeout(nextLook);
  };
}

/** When today began: what times are told against. It changes at midnight. */
export const useToday = (): number => useSyncExternalStore(subscribe, () => startOfDay(Date.now()));
