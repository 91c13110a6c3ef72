export const SPEAKER_MERGE_GAP_SEC = 2;

/** A stretch of one speaker without anybody in between. */
export type MeetingSpeakerInterval = { start: number; end: number; text: string };
type Spoken = { speaker: string; interval: MeetingSpeakerInterval };

const joined = (a: string, b: string): string => (a && b ? `${a} ${b}` : a || b);

/** Joins what a speaker says with short breaks, unless somebody else speaks in them. */
export function mergeGloballyAdjacentSpeakerIntervals(
  entries: readonly Spoken[],
): Map<string, MeetingSpeakerInterval[]> {
  const merged = new Map<string, MeetingSpeakerInterval[]>();
  /** Until when each speaker was heard, among all that began before the current start, and at it. */
  const heardUntil = new Map<string, number>();
  let beginning: Spoken[] = [];
  const isDisturbed = (speaker: string, from: number) =>
    [...heardUntil].some(([other, until]) => other !== speaker && until > from);
  for (const entry of entries.toSorted((a, b) => a.interval.start - b.interval.start)) {
    const { speaker, interval } = entry;
    if (beginning[0] && beginning[0].interval.start < interval.start) {
      for (const one of beginning)
        heardUntil.set(one.speaker, Math.max(heardUntil.get(one.speaker) ?? 0, one.interval.end));
      beginning = [];
    }
    beginning.push(entry);
    const own = merged.get(speaker) ?? [];
    if (!own.length) merged.set(speaker, own);
    const last = own.at(-1);
    const gap = interval.start - (last?.end ?? -Infinity);
    if (last && gap <= SPEAKER_MERGE_GAP_SEC && (gap <= 0 || !isDisturbed(speaker, last.end))) {
      last.end = Math.max(last.end, interval.end);
      last.text = joined(last.text, interval.text);
    } else own.push({ ...interval });
  }
  return merged;
}

/** Stretches that would nearly touch are drawn as one. */
const TOUCH_PX = 4;
const LEAST_PX = 8;
const isUsable = (value: number) => Number.isFinite(value) && value > 0;

export function mergeMeetingSpeakerDisplayIntervals(
  intervals: readonly MeetingSpeakerInterval[],
  duration: number,
  width: number,
): MeetingSpeakerInterval[] {
  if (!isUsable(duration) || !isUsable(width)) return [...intervals];
  const drawn: MeetingSpeakerInterval[] = [];
  for (const interval of intervals) {
    const last = drawn.at(-1);
    if (last && (Math.max(0, interval.start - last.end) / duration) * width <= TOUCH_PX) {
      last.end = Math.max(last.end, interval.end);
      last.text = joined(last.text, interval.text);
    } else drawn.push({ ...interval });
  }
  return drawn;
}

/** Where a stretch lies on the timeline. Short ones can still be pressed, and none covers the next. */
export function meetingSpeakerSegmentStyle(
  interval: MeetingSpeakerInterval,
  next: MeetingSpeakerInterval | undefined,
  duration: number,
): { left: string; width: string } {
  const length = isUsable(duration) ? duration : Math.max(interval.end, 1);
  const percent = (second: number, least = 0) => Math.min(100, Math.max(least, (second / length) * 100));
  const left = percent(interval.start);
  const end = percent(interval.end, left);
  const room = (next ? percent(next.start, left) : 100) - left;
  return { left: `${left}%`, width: `min(max(${Math.min(end - left, room)}%, ${LEAST_PX}px), ${room}%)` };
}
