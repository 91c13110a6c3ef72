import { setTimeout as pause } from "node:timers/promises";
import { Listeners } from "#shared/listeners.ts";
import type { OtherWindow, OtherWindows } from "../desktop/desktop.ts";
import type { Bounds, Off, Point } from "../shell.ts";
import type { MessageLoop } from "./message-loop.ts";
import {
  allWindows,
  bringForward,
  describe,
  frontWindow,
  ownerOf,
  partAt,
  placeWindow,
  titleOf,
  topWindowOf,
  waitsFor,
} from "./window-calls.ts";

/** For titles: so much in every window has a name that hearing of each new one would keep the computer busy. */
const LOOK_EVERY = 400;

/** The windows of all programs. */
export class SystemWindows implements OtherWindows {
  readonly #touch: () => void;
  readonly #listeners = new Listeners<[window: OtherWindow | undefined]>();
  readonly #takenListeners = new Listeners<[isTaken: boolean]>();
  #watching: NodeJS.Timeout | undefined;
  #last: string | undefined;

  constructor(loop: MessageLoop, touch: () => void) {
    this.#touch = touch;
    loop.on("front", () => this.#look());
    loop.on("menu", (isOpen) => this.#takenListeners.tell(isOpen));
  }

  front = async (): Promise<OtherWindow | undefined> => this.#front();

  onFront(listener: (window: OtherWindow | undefined) => void): Off {
    let isOver = false;
    const off = this.#listeners.add(listener);
    this.#watching ??= setInterval(() => this.#look(), LOOK_EVERY).unref();
    queueMicrotask(() => isOver || listener(this.#front()));
    return () => {
      isOver = true;
      off();
      if (this.#listeners.size) return;
      clearInterval(this.#watching);
      this.#watching = undefined;
    };
  }

  onKeyboardTaken(listener: (isTaken: boolean) => void): Off {
    return this.#takenListeners.add(listener);
  }

  all = async (): Promise<OtherWindow[]> => allWindows().flatMap((window) => describe(window) ?? []);

  async at(point: Point): Promise<OtherWindow | undefined> {
    const part = partAt(point);
    const window = part ? describe(topWindowOf(part)) : undefined;
    const owner = window && ownerOf(window.id);
    return window && { ...window, ...(owner !== undefined && { owner }) };
  }

  /** What waits for a dialog can be in front of all others, and yet nothing that is typed arrives there. */
  async bringForward({ id }: OtherWindow): Promise<boolean> {
    if (waitsFor(id) !== undefined) return false;
    bringForward(id, this.#touch);
    for (let looks = 0; looks < 20; looks++) {
      if (frontWindow() === id) return waitsFor(id) === undefined;
      await pause(50);
    }
    return false;
  }

  async dialogOf({ id }: OtherWindow): Promise<OtherWindow | undefined> {
    const dialog = waitsFor(id);
    return dialog === undefined || dialog === id ? undefined : describe(dialog);
  }

  place = async ({ id }: OtherWindow, bounds: Bounds): Promise<boolean> => placeWindow(id, bounds);

  #front(): OtherWindow | undefined {
    const window = frontWindow();
    return window === undefined ? undefined : describe(window);
  }

  #look(): void {
    if (!this.#listeners.size) return;
    const front = frontWindow();
    const state = front === undefined ? undefined : `${front} ${titleOf(front)}`;
    if (state === this.#last) return;
    this.#last = state;
    const window = this.#front();
    this.#listeners.tell(window);
  }
}
