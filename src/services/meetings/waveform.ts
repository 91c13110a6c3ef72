/** One bar stands for so much time. */
export const BUCKET_MS = 125;
const MOST_SAMPLES = 128;
const [LEAST_HEIGHT, MORE_HEIGHT, STEP] = [10, 90, 10];

type Sample = { timeMs: number; level: number; /** Something was measured in this time. */ hasSample: boolean };
/** How loud the last seconds of a recording were. */
export type MeetingWaveform = { elapsedMs: number; samples: readonly Sample[] };

export const emptyWaveform: MeetingWaveform = { elapsedMs: 0, samples: [] };

export function advanceMeetingRecordingWaveform(
  { elapsedMs: before, samples }: MeetingWaveform,
  deltaMs: number,
  level: number,
): MeetingWaveform {
  const elapsedMs = before + (Number.isFinite(deltaMs) ? Math.max(0, deltaMs) : 0);
  const hasSample = Number.isFinite(level);
  const loud = hasSample ? Math.min(1, Math.max(0, level)) : 0;
  const current = Math.floor(elapsedMs / BUCKET_MS) * BUCKET_MS;
  const newest = samples.at(-1);
  if (newest?.timeMs === current) {
    const raised = { ...newest, level: Math.max(newest.level, loud), hasSample: newest.hasSample || hasSample };
    return { elapsedMs, samples: [...samples.slice(0, -1), raised] };
  }
  const next = [...samples];
  const from = Math.max(newest ? newest.timeMs + BUCKET_MS : 0, current - (MOST_SAMPLES - 1) * BUCKET_MS);
  for (let timeMs = from; timeMs < current; timeMs += BUCKET_MS) next.push({ timeMs, level: 0, hasSample: false });
  next.push({ timeMs: current, level: loud, hasSample });
  return { elapsedMs, samples: next.slice(-MOST_SAMPLES) };
}

/** Bar 0 is the newest. Between two of them the whole wave slides to the left. */
export function meetingRecordingWaveBar({ elapsedMs, samples }: MeetingWaveform, bar: number, reducedMotion: boolean) {
  const { level, hasSample } = samples.at(-1 - bar) ?? { level: 0, hasSample: false };
  const slid = reducedMotion ? 0 : ((elapsedMs % BUCKET_MS) / BUCKET_MS) * STEP;
  return { offsetPx: bar * STEP + slid, heightPx: LEAST_HEIGHT + MORE_HEIGHT * level, hasSample };
}
