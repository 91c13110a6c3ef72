/** Of a head whose height isn't known yet. */
const DEFAULT_HERO_HEIGHT = 144;
/** What is left of it above the pictures when it has folded away. */
const COMPACT_HEIGHT = 16;

export type PhotoDetailGeometry = {
  /** The height of the head. */
  distance: number;
  /** From 0, where it is whole, to 1, where the bar above has taken its place. */
  progress: number;
  /** Where the track beside the pictures begins. */
  trackTop: number;
  /** Where the page comes to rest, if it was left in between. */
  snapTarget: number | undefined;
};

/** How far the head of a page with pictures has folded away. */
export function photoDetailScrollGeometry(
  top: number,
  heroHeight: number,
  visibleHeight: number,
  fullHeight: number,
): PhotoDetailGeometry {
  const distance = heroHeight > 0 ? heroHeight : DEFAULT_HERO_HEIGHT;
  const range = Math.max(fullHeight - visibleHeight, 0);
  const end = Math.min(distance, range);
  const fade = Math.min(distance - COMPACT_HEIGHT, range || distance);
  const isAtEnd = range > 0 && top > 0 && top >= range - 1;
  const isBetween = top > 1 && top < end - 1;
  return {
    distance,
    progress: isAtEnd ? 1 : Math.min(Math.max(top / Math.max(fade, 1), 0), 1),
    trackTop: Math.max(distance - top, COMPACT_HEIGHT),
    snapTarget: isBetween ? (top < end / 2 ? 0 : end) : undefined,
  };
}
