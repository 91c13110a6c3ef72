import type { Day } from "./capture-time.ts";
import { monthKey, monthOf } from "./capture-time.ts";
import type { DayRun } from "./day-runs.ts";

/** One month of the track beside the pictures, which stands for the whole library. */
export type Segment = {
  key: string;
  year: string;
  count: number;
  /** Its part of the track, and the sum of those above it. */
  fraction: number;
  cumStart: number;
  isYearStart: boolean;
};

/** From how many pictures each month has; the newest month stands at the top. */
export function finalizeSegments(months: ReadonlyMap<string, number>): Segment[] {
  const counted = [...months].filter(([, count]) => count > 0).toSorted(([a], [b]) => (a < b ? 1 : -1));
  const total = counted.reduce((sum, [, count]) => sum + count, 0);
  const years = new Set<string>();
  let cumStart = 0;
  return counted.map(([key, count]) => {
    const [year = ""] = key.split("-");
    const segment = { key, year, count, fraction: count / total, cumStart };
    const isYearStart = !years.has(year);
    years.add(year);
    cumStart += segment.fraction;
    return { ...segment, isYearStart };
  });
}

/** What has no date has no place on the track. */
export function segmentsOf(runs: readonly DayRun[]): Segment[] {
  const months = new Map<Day, number>();
  for (const { day, count } of runs) if (day) months.set(monthOf(day), (months.get(monthOf(day)) ?? 0) + count);
  return finalizeSegments(new Map([...months].map(([month, count]) => [monthKey(month), count])));
}

/** The month at a position from 0, the newest, to 1, and how far inside of it. */
export function segmentAtFraction(
  segments: readonly Segment[],
  position: number,
): { segment: Segment; within: number } | undefined {
  const at = Math.min(Math.max(position, 0), 1);
  const segment = segments.find(({ cumStart, fraction }) => cumStart + fraction > at);
  const last = segments.at(-1);
  if (!segment) return last && { segment: last, within: 1 };
  const within = segment.fraction ? (at - segment.cumStart) / segment.fraction : 0;
  return { segment, within: Math.min(Math.max(within, 0), 1) };
}

export type MonthSpan = { key: string; top: number; bottom: number };
export type TrackViewport = { height: number; maxScrollTop: number; hasMore: boolean };

/** Where the thumb stands when the pictures are scrolled that far. */
export function scrollTopToFraction(
  segments: readonly Segment[],
  spans: readonly MonthSpan[],
  scrollTop: number,
  viewport?: TrackViewport,
): number {
  const ordered = spans.toSorted((a, b) => a.top - b.top);
  if (!segments.length) return 0;
  const isWhole = viewport && !viewport.hasMore && viewport.maxScrollTop > 0;
  if (isWhole && scrollTop >= viewport.maxScrollTop - 1) return 1;
  // The last months can reach the end of the track only when the lower edge of the view counts there.
  const shift = isWhole ? viewport.height * Math.min(Math.max(scrollTop / viewport.maxScrollTop, 0), 1) : 0;
  const probe = scrollTop + shift;
  const active = ordered.findLast(({ top }) => top <= probe + 1) ?? ordered[0];
  if (!active) return 0;
  const segment = segments.find(({ key }) => key === active.key);
  // What isn't counted stands where time would have it.
  if (!segment) return segments.find(({ key }) => key < active.key)?.cumStart ?? 1;
  const length = active.bottom - active.top;
  const within = length > 0 ? Math.min(Math.max((probe - active.top) / length, 0), 1) : 0;
  return Math.min(Math.max(segment.cumStart + within * segment.fraction, 0), 1);
}
