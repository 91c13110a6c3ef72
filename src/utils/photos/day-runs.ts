import { type Day, monthOf } from "./capture-time.ts";

/** So many pictures in a row are of the same day. */
export type DayRun = { day: Day; count: number };

const add = (runs: DayRun[], day: Day, count: number): void => {
  const last = runs.at(-1);
  if (last?.day === day) last.count += count;
  else if (count > 0) runs.push({ day, count });
};

export function runsOf(days: Iterable<Day>): DayRun[] {
  const runs: DayRun[] = [];
  for (const day of days) add(runs, day, 1);
  return runs;
}

/**
 * The days of a whole library. A device counts them with one fixed distance to its clock, so that half of the year lies an
 * hour off; where the pictures themselves are known, they tell. What isn't counted has no date, and stands last.
 */
export function mergedRuns(
  counted: readonly DayRun[],
  total: number,
  known: ReadonlyMap<number, readonly DayRun[]>,
  pageSize: number,
): DayRun[] {
  const runs: DayRun[] = [];
  let [at, left] = [0, counted[0]?.count ?? 0];
  /** Goes on in what was counted; `tell` says whether it counts. */
  const pass = (length: number, tell: boolean) => {
    for (let rest = length; rest > 0;) {
      const run = counted[at];
      const part = run ? Math.min(left, rest) : rest;
      // Between pictures that are known no day may come back.
      const day = run?.day ?? 0;
      const before = runs.at(-1)?.day;
      if (tell) add(runs, before !== undefined && day > before ? before : day, part);
      rest -= part;
      left -= part;
      if (run && left <= 0) left = counted[++at]?.count ?? 0;
    }
  };
  let place = 0;
  for (const page of [...known.keys()].toSorted((a, b) => a - b)) {
    const start = page * pageSize;
    if (start >= total) break;
    pass(start - place, true);
    const length = Math.min(pageSize, total - start);
    let rest = length;
    for (const { day, count } of known.get(page) ?? []) {
      add(runs, day, Math.min(count, rest));
      rest -= Math.min(count, rest);
    }
    // What a known page lacks isn't there.
    pass(length, false);
    place = start + length;
  }
  pass(total - place, true);
  return runs;
}

export function monthRuns(runs: readonly DayRun[]): DayRun[] {
  const months: DayRun[] = [];
  for (const { day, count } of runs) add(months, day && monthOf(day), count);
  return months;
}

/**
 * Where a picture of an unknown name has gone when others came or went. Within a day that has another length now, nobody
 * can tell; `isExact` says so.
 */
export function movedPlace(
  before: readonly DayRun[],
  after: readonly DayRun[],
  place: number,
): { place: number; isExact: boolean } {
  let start = 0;
  const old = before.find(({ count }) => {
    if (place < start + count) return true;
    start += count;
    return false;
  });
  let now = 0;
  for (const { day, count } of after) {
    if (day <= (old?.day ?? 0))
      return day === old?.day
        ? { place: now + Math.min(place - start, count - 1), isExact: count === old.count }
        : { place: now, isExact: false };
    now += count;
  }
  return { place: Math.max(now - 1, 0), isExact: false };
}

/** Fewer pictures of a day than this leave most of its row empty. */
const THIN = 4;

/** Whether most of a list by day would be headings and empty rows. What isn't loaded yet counts as one long day. */
export const hasThinDays = (runs: readonly DayRun[]): boolean =>
  runs.length > 1 && 2 * runs.filter(({ count }) => count < THIN).length > runs.length;
