import type { RecordingManifest } from "#shared/recordings.ts";

/** Nobody records for longer; a clock that was set anew only looks like it. */
const LONGEST_MS = 24 * 3600_000;

/**
 * A clock that begins now, at `startedAt`. While the computer sleeps nothing is heard, and its own clock may be set anew; this
 * one takes no part in either.
 */
export function clockOfSound(startedAt: number): () => number {
  const begun = performance.now();
  return () => Math.round(startedAt + performance.now() - begun);
}

export const clampedDuration = (ms: number): number => Math.min(Math.max(Math.round(ms), 0), LONGEST_MS);

/** How long was recorded until now, without the pauses. */
export function activeDuration({ startedAt, pausedTotalMs, pausedAt }: RecordingManifest, now: number): number {
  const pause = pausedAt === undefined ? 0 : now - pausedAt;
  return clampedDuration(now - startedAt - pausedTotalMs - pause);
}
