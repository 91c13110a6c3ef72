import type { RecordingManifest } from "#shared/recordings.ts";

/** Nobody records for longer; a clock that was set anew only looks like it. */
const LONGEST_MS = 24 * 3600_000;

export const clampedDuration = (ms: number): number => Math.min(Math.max(Math.round(ms), 0), LONGEST_MS);

/** How long was recorded until now, without the pauses. */
export function activeDuration({ startedAt, pausedTotalMs, pausedAt }: RecordingManifest, now: number): number {
  const pause = pausedAt === undefined ? 0 : now - pausedAt;
  return clampedDuration(now - startedAt - pausedTotalMs - pause);
}
