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
export const SLOW_MS = 90;
