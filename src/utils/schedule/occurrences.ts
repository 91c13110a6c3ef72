import { type Clock, normalizeDayList } from "./cron-fields.ts";
import { instantOfWallTime, wallTime } from "./zones.ts";

const DAY = 86_400_000;
/** The largest number of runs that is counted or asked for. */
export const MAX_OCCURRENCES = 999;
/** A day that comes in no month of these is none. */
const MONTHS_AHEAD = 12 * 100;

export type Pattern = {
  scheduleKind: "daily" | "weekly" | "monthly" | "once";
  weekdays: readonly string[];
  monthDays: readonly string[];
};

const two = (value: number) => String(value).padStart(2, "0");
/** "2026-05-01" of a wall time. */
export const dateText = (wall: number): string => {
  const date = new Date(wall);
  return `${date.getUTCFullYear()}-${two(date.getUTCMonth() + 1)}-${two(date.getUTCDate())}`;
};

/** The wall time at which a day begins; null for days that no calendar has. */
export function parseLocalDate(value: string): number | null {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(value) ?? [];
  if (year === undefined) return null;
  const wall = Date.UTC(Number(year), Number(month) - 1, Number(day));
  return dateText(wall) === value ? wall : null;
}

/** The days on which it runs, from one on, as wall times of their beginning. */
function* daysFrom(first: number, { scheduleKind, weekdays, monthDays }: Pattern): Generator<number> {
  if (scheduleKind === "daily") for (let day = first; ; day += DAY) yield day;
  if (scheduleKind === "weekly") {
    const days = normalizeDayList(weekdays, 0, 6);
    if (!days) return;
    for (let day = first; ; day += DAY) if (days.includes(new Date(day).getUTCDay())) yield day;
  }
  const days = scheduleKind === "monthly" ? normalizeDayList(monthDays, 1, 31) : null;
  if (!days) return;
  const start = new Date(first);
  for (let ahead = 0; ahead < MONTHS_AHEAD; ahead++) {
    for (const date of days) {
      const day = Date.UTC(start.getUTCFullYear(), start.getUTCMonth() + ahead, date);
      // Shorter months skip it; it never moves into the next one.
      if (new Date(day).getUTCDate() === date && day >= first) yield day;
    }
  }
}

/** When it runs from now on, by the clock of the zone in which it is planned. */
export function* futureOccurrences(pattern: Pattern, clock: Clock, now: Date, timezone?: string): Generator<Date> {
  const today = Math.floor(wallTime(now.getTime(), timezone) / DAY) * DAY;
  for (const day of daysFrom(today, pattern)) {
    const instant = instantOfWallTime(day + (clock.hour * 60 + clock.minute) * 60_000, timezone);
    if (instant > now.getTime()) yield new Date(instant);
  }
}

export type ExpiryDescription =
  | { kind: "invalidDate" | "past" | "tooMany" | "beforeFirstRun" }
  | { kind: "ok"; count: number };

/** How often it runs until the end of that day. */
export function describeExpiryOccurrences(
  pattern: Pattern,
  clock: Clock,
  expiryDate: string,
  now: Date,
  timezone?: string,
): ExpiryDescription {
  const day = parseLocalDate(expiryDate);
  if (day === null) return { kind: "invalidDate" };
  const today = wallTime(now.getTime(), timezone);
  if (day + DAY <= today) return { kind: "past" };
  let count = 0;
  for (const run of futureOccurrences(pattern, clock, now, timezone)) {
    if (wallTime(run.getTime(), timezone) >= day + DAY) break;
    if (++count > MAX_OCCURRENCES) return { kind: "tooMany" };
  }
  return count ? { kind: "ok", count } : { kind: "beforeFirstRun" };
}

/** The day of the run after so many. Undefined for more runs than are counted. */
export function occurrenceDateAfter(
  pattern: Pattern,
  clock: Clock,
  runs: number,
  now: Date,
  timezone?: string,
): string | undefined {
  if (!(runs >= 1 && runs <= MAX_OCCURRENCES)) return undefined;
  let count = 0;
  for (const run of futureOccurrences(pattern, clock, now, timezone))
    if (++count === runs) return dateText(wallTime(run.getTime(), timezone));
  return undefined;
}
