import { Listeners } from "#shared/listeners.ts";
import type { Log, Off, Refusable } from "../shell.ts";

/** A listener that throws is logged and keeps no other from hearing the event. */
export class Emitter<Events> {
  readonly #listeners = new Map<keyof Events, Listeners<[event: never]>>();
  readonly #log: Log;

  constructor(log: Log) {
    this.#log = log;
  }

  readonly on = <Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Off => {
    const failed = (error: unknown) => this.#log("error", `[shell] a listener of "${String(name)}" failed`, error);
    const listeners = this.#listeners.get(name) ?? new Listeners(failed);
    this.#listeners.set(name, listeners);
    return listeners.add(listener);
  };

  emit<Name extends keyof Events>(name: Name, event: Events[Name]): void {
    this.#listeners.get(name)?.tell(event as never);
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
