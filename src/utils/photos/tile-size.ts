/** The least width of a tile for each of the five sizes. They grow to fill their row. */
const SIZES = [64, 88, 110, 160, 232] as const;
export const MOST_ZOOM: number = SIZES.length;

/** For a size between two whole ones, while the control is being moved, what lies between them. */
export function getPhotoTileSize(level: number): number {
  const at = Math.min(Math.max(level, 1), SIZES.length) - 1;
  const [below, above] = [SIZES[Math.floor(at)] ?? 0, SIZES[Math.ceil(at)] ?? 0];
  return Math.round((below + (above - below) * (at % 1)) * 100) / 100;
}
