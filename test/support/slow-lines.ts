import { onTestFinished, vi } from "vitest";
import type { Random } from "./random.ts";

const SPEEDS_MS = [0, 0, 3, 12];

/** Each socket gets a line of its own speed: what comes over it keeps its order, but other sockets can be quicker. */
export function slowLines(random: Random): void {
  // Tests that turn the clock don't wait for these.
  const { setTimeout: later, WebSocket: Plain } = globalThis;
  class SlowSocket extends Plain {
    readonly #longest = SPEEDS_MS[random(SPEEDS_MS.length)] ?? 0;
    #last = Promise.resolve();

    override addEventListener(
      type: string,
      listener: EventListenerOrEventListenerObject,
      options: AddEventListenerOptions = {},
    ): void {
      const hear = async (event: Event, before: Promise<void>) => {
        await before;
        await new Promise((resolve) => void later(resolve, random(this.#longest + 1)));
        if (!options.signal?.aborted && typeof listener === "function") listener.call(this, event);
      };
      const isLate = this.#longest > 0 && (type === "message" || type === "close");
      const slowly = (event: Event) => {
        this.#last = hear(event, this.#last);
      };
      super.addEventListener(type, isLate ? slowly : listener, options);
    }
  }
  vi.stubGlobal("WebSocket", SlowSocket);
  onTestFinished(() => void vi.unstubAllGlobals());
}
