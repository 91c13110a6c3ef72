import type { WindowModel } from "../common/window-model.ts";
import type { Bounds, WindowState } from "../shell.ts";
import type { Helper } from "./helper.ts";
import { type Area, placeWindow, updateWindow, type SystemWindow } from "./helper-world.ts";

/** The system moves windows in its own time; what it tells meanwhile is on the way and not the end. */
const SETTLING = 300;

const systemStates = {
  normal: "normal",
  minimized: "minimized",
  maximized: "maximized",
  "full-screen": "fullscreen",
} as const;
const modes = { normal: "normal", minimized: "minimized", maximized: "maximized", fullscreen: "full-screen" } as const;

/** Keeps the system's window where the host wants it, and tells the host where the user puts it. */
export class Placement {
  /** By which the browser knows the system's window. */
  readonly id: number;
  readonly #window: WindowModel;
  readonly #helper: Helper;
  #state: SystemWindow["state"];
  /** One that is made anew while it is minimised has a place of the system's own until it is shown. */
  #isPlaced: boolean;
  #wanted: WindowState | undefined;
  #moving = false;
  #settled = performance.now() + SETTLING;

  constructor(window: WindowModel, helper: Helper, id: number, asked: SystemWindow["state"]) {
    this.#window = window;
    this.#helper = helper;
    this.id = id;
    this.#state = asked;
    this.#isPlaced = window.state.mode !== "minimized";
  }

  /** Of several wishes in a row only the last one is carried out. */
  async place(wanted: WindowState): Promise<void> {
    this.#wanted = wanted;
    if (this.#moving) return;
    this.#moving = true;
    try {
      while (this.#wanted) {
        const next: WindowState = this.#wanted;
        this.#wanted = undefined;
        await this.#move(next);
      }
    } finally {
      this.#moving = false;
      this.#settled = performance.now() + SETTLING;
    }
  }

  async focus(): Promise<void> {
    await this.#helper.call(updateWindow, this.id, { focused: true });
  }

  /** The system's window as it stands now. */
  async reported(now: SystemWindow): Promise<void> {
    if (this.#moving || performance.now() < this.#settled) return;
    this.#state = now.state;
    const { visible, mode } = this.#window.state;
    if (now.state === "minimized") {
      this.#window.reported({ focused: false, mode: visible ? "minimized" : mode });
      return;
    }
    const shown = { visible: true, focused: now.focused, mode: modes[now.state] };
    if (visible && this.#isPlaced) return this.#window.reported({ ...shown, bounds: boundsOf(now) });
    // The system gives a window that begins out of sight a place of its own, and may not be able to hide it at all.
    this.#window.reported(shown);
    await this.place(this.#window.state);
  }

  async #move({ visible, mode, bounds }: WindowState): Promise<void> {
    const state = visible ? systemStates[mode] : "minimized";
    if (state !== this.#state) await this.#helper.call(updateWindow, this.id, { state });
    this.#state = state;
    this.#isPlaced ||= state !== "minimized";
    if (state === "normal") await this.#helper.call(placeWindow, this.id, placeOf(bounds));
  }
}

export const placeOf = ({ x, y, width, height }: Bounds): Area => ({
  left: Math.round(x),
  top: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});
const boundsOf = ({ left, top, width, height }: SystemWindow): Bounds => ({ x: left, y: top, width, height });
