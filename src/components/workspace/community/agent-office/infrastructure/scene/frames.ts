/** What asks for frames. */
export interface FrameWish {
  /** Somebody has a hand on the camera, or it moves by itself. */
  isDragging: boolean;
  /** Somebody or something moves in the picture. */
  isAlive: boolean;
  /** Something has changed since the last frame. */
  hasChanged: boolean;
  hasFocus: boolean;
}
const ALIVE_MS = 1000 / 30;
const UNFOCUSED_MS = 1000 / 10;

/** Milliseconds from one frame to the next; Infinity when there is nothing new to see. */
export function frameInterval({ isDragging, isAlive, hasChanged, hasFocus }: FrameWish): number {
  if (isDragging) return 0;
  if (!isAlive && !hasChanged) return Infinity;
  return hasFocus ? ALIVE_MS : UNFOCUSED_MS;
}
