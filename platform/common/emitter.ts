import type { Log, Off, Refusable } from "../shell.ts";

type Listener = (event: unknown) => void;

/** A listener that throws is logged and keeps no other from hearing the event. */
export class Emitter<Events> {
  readonly #listeners = new Map<keyof Events, Set<Listener>>();
  readonly #log: Log;

  constructor(log: Log) {
    this.#log = log;
  }

  readonly on = <Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Off => {
    // A fresh function, so that the same listener can subscribe twice and end each by itself.
    const hears: Listener = (event) => listener(event as Events[Name]);
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(hears));
    return () => void listeners.delete(hears);
  };

  emit<Name extends keyof Events>(name: Name, event: Events[Name]): void {
    for (const listener of new Set(this.#listeners.get(name))) {
      try {
        listener(event);
      } catch (error) {
        this.#log("error", `[shell] a listener of "${String(name)}" failed`, error);
      }
    }
  }
}

export function refusable(): Refusable {
  let refused = false;
  return {
    get refused() {
      return refused;
    },
    refuse: () => void (refused = true),
  };
}
