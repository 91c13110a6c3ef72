/**
 * Whether less than that has passed since then. What lies in the future was noted before the clock was set back, as
 * happens soon after the start of a computer whose clock was hours ahead.
 */
export function isRecent(at: number, ms: number, now = Date.now()): boolean {
  return at <= now && now - at < ms;
}
