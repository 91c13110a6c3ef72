import type { Bounds, Point, ShellWindow } from "#platform/shell.ts";
import { CARD_RADIUS, SHADOW_MARGIN } from "./card.ts";

const POLL = 33;

/** Whether a point lies on the card with its round corners, and not in the margin where the page draws the shadow. */
export function isInsideOnboardingCard(point: Point, window: Bounds, zoom = 1): boolean {
  const margin = SHADOW_MARGIN * zoom;
  const width = window.width - margin * 2;
  const height = window.height - margin * 2;
  if (width <= 0 || height <= 0) return false;
  const radius = Math.min(CARD_RADIUS * zoom, width / 2, height / 2);
  // Distance to the nearest point of the card without its rounding.
  const beyond = (at: number, start: number, length: number) =>
    Math.max(start + radius - at, 0, at - (start + length - radius));
  return Math.hypot(beyond(point.x, window.x + margin, width), beyond(point.y, window.y + margin, height)) <= radius;
}

/** Lets clicks on the transparent margin of the card's window fall through to what lies below it. */
export class OnboardingShadowHitArea {
  readonly #window: ShellWindow;
  readonly #cursor: () => Point;
  readonly #offs: (() => void)[];
  #enabled = false;
  #pressed = false;
  #timer: ReturnType<typeof setInterval> | undefined;

  constructor(window: ShellWindow, cursor: () => Point) {
    this.#window = window;
    this.#cursor = cursor;
    this.#offs = [
      window.on("pressed", (pressed) => (this.#pressed = pressed)),
      window.on("state", ({ now }) => {
        if (!now.focused) this.#pressed = false;
        this.#follow();
      }),
    ];
  }

  setEnabled(enabled: boolean): void {
    this.#enabled = enabled;
    this.#follow();
  }

  dispose(): void {
    this.setEnabled(false);
    for (const off of this.#offs) off();
  }

  /** The pointer is watched only while somebody can see the card. */
  #follow(): void {
    const { visible, mode } = this.#window.state;
    const watches = this.#enabled && visible && mode !== "minimized" && !this.#window.closed;
    if (watches === (this.#timer !== undefined)) return;
    clearInterval(this.#timer);
    this.#timer = watches ? setInterval(() => this.#update(), POLL) : undefined;
    if (watches) this.#update();
    else this.#passThrough(false);
  }

  #update(): void {
    const { state, looks } = this.#window;
    this.#passThrough(!this.#pressed && !isInsideOnboardingCard(this.#cursor(), state.bounds, looks.zoom));
  }

  #passThrough(clickThrough: boolean): void {
    if (this.#window.looks.clickThrough !== clickThrough) this.#window.change({ clickThrough });
  }
}
