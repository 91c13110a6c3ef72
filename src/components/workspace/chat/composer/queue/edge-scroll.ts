const BAND_PX = 24;
const FASTEST = 360;

/** How fast a list scrolls under a dragged row, in pixels a second; upwards below 0. */
export function edgeScrollSpeed(
  y: number,
  { top, bottom, height }: { top: number; bottom: number; height: number },
): number {
  const band = Math.min(BAND_PX, height / 3);
  if (band <= 0) return 0;
  const below = Math.max((y - bottom + band) / band, 0);
  const above = Math.max((top + band - y) / band, 0);
  const depth = Math.min(Math.max(below - above, -1), 1);
  return Math.sign(depth) * depth ** 2 * FASTEST;
}
