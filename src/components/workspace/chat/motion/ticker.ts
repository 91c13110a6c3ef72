import { useSyncExternalStore } from "react";

const TICK_MS = 50;

type Tick = { ticks: number; now: number };

const listeners = new Set<() => void>();
let reading: Tick = { ticks: 0, now: Date.now() };
let timer: ReturnType<typeof setInterval> | undefined;

function tick(): void {
  reading = { ticks: reading.ticks + 1, now: Date.now() };
  for (const listener of listeners) listener();
}

/** One timer for everything that counts on. It runs as long as somebody listens. */
function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  if (listeners.size === 1) {
    reading = { ...reading, now: Date.now() };
    timer = setInterval(tick, TICK_MS);
    // Hidden pages are ticked rarely; who comes back sees the right time at once.
    document.addEventListener("visibilitychange", tick);
    window.addEventListener("pageshow", tick);
  }
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    document.removeEventListener("visibilitychange", tick);
    window.removeEventListener("pageshow", tick);
  };
}

/** For what begins to count now. */
export const ticksSoFar = (): number => reading.ticks;

const whole = (tick: Tick) => tick;

/** The last tick, or what is made of it; then only a new value draws anew. */
export function useChatTicker(): Tick;
export function useChatTicker<T extends string | number>(select: (tick: Tick) => T): T;
export function useChatTicker(select: (tick: Tick) => unknown = whole): unknown {
  return useSyncExternalStore(subscribe, () => select(reading));
}
