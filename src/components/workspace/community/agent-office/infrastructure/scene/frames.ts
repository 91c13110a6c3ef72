/** What asks for frames. */
export interface FrameWish {
  /** Somebody has a hand on the camera, or it moves by itself. */
  isDragging: boolean;
  /** Somebody or something moves in the picture. */
  isAlive: boolean;
  /** Something has changed since the last frame. */
  hasChanged: boolean;
  hasFocus: boolean;
  /** The window is closed to the bar, or another one covers it. */
  isHidden: boolean;
  /** What the last frames took, from their beginning until the browser was free again. */
  cost: number;
}
const ALIVE_MS = 1000 / 30;
const EASY_MS = 40;
const UNFOCUSED_MS = 1000 / 10;

/** Milliseconds from one frame to the next; Infinity when there is nothing new to see. */
export function frameInterval({ isDragging, isAlive, hasChanged, hasFocus, isHidden, cost }: FrameWish): number {
  if (isHidden || (!isDragging && !isAlive && !hasChanged)) return Infinity;
  // Where drawing is slow, the rest of the page comes first: it has two thirds of the time.
  const breath = cost > EASY_MS ? 3 * cost : 0;
  return Math.max(breath, !hasFocus ? UNFOCUSED_MS : isDragging ? 0 : ALIVE_MS);
}

/** The mean of late frames, in which the latest counts most. */
export const meanCost = (mean: number, latest: number): number => mean + (latest - mean) * 0.3;
/** Without a graphics card, or with an old one. */
const SLOW_MS = 90;
const [FIRST_PAUSE_MS, LONGEST_PAUSE_MS] = [10_000, 640_000];

/**
 * Whether everything is drawn, sharp and with shadows that move, or only what a slow computer can. What made it slow may
 * have gone: then it tries again, and if that was too early, not again for twice as long.
 */
export class Effort {
  isFull = true;
  /** What a frame takes. */
  cost = 0;
  #pause = FIRST_PAUSE_MS / 2;
  #easedAt = 0;

  /** Answers whether it has just changed. */
  learn(latest: number, now: number): boolean {
    this.cost = meanCost(this.cost, latest);
    if (this.isFull) {
      if (this.cost < SLOW_MS) return false;
      this.#pause = Math.min(LONGEST_PAUSE_MS, 2 * this.#pause);
      this.#easedAt = now;
    } else {
      if (this.cost > EASY_MS || now - this.#easedAt < this.#pause) return false;
      this.cost = 0;
    }
    this.isFull = !this.isFull;
    return true;
  }
}
