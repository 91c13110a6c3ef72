import { useSyncExternalStore } from "react";
import { Listeners } from "#shared/listeners.ts";

const TICK_MS = 50;

type Tick = { ticks: number; now: number };

const listeners = new Listeners();
let reading: Tick = { ticks: 0, now: Date.now() };
let timer: ReturnType<typeof setInterval> | undefined;

function tick(): void {
  reading = { ticks: reading.ticks + 1, now: Date.now() };
  listeners.tell();
}

/** One timer for everything that counts on. It runs as long as somebody listens. */
function subscribe(listener: () => void): () => void {
  const off = listeners.add(listener);
  if (listeners.size === 1) {
    reading = { ...reading, now: Date.now() };
    timer = setInterval(tick, TICK_MS);
    // Hidden pages are ticked rarely; who comes back sees the right time at once.
    document.addEventListener("visibilitychange", tick);
    window.addEventListener("pageshow", tick);
  }
  return () => {
    off();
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
