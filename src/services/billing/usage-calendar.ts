import { sumCredits } from "./amounts.ts";
import type { UsageDay } from "./usage.ts";

/*
 * Days are the calendar's days, written "2025-03-19". They are counted, never converted: the cloud has made them for the
 * time zone that it was asked for.
 */

const DAY_MS = 86_400_000;
const numberOf = (date: string): number => Date.parse(date) / DAY_MS;
const dateOf = (day: number): string => new Date(day * DAY_MS).toISOString().slice(0, 10);

export const daysLater = (date: string, days: number): string => dateOf(numberOf(date) + days);

/** The first day of the month so many months away. */
export function monthStart(date: string, months = 0): string {
  const [year = 0, month = 1] = date.split("-").map(Number);
  return new Date(Date.UTC(year, month - 1 + months, 1)).toISOString().slice(0, 10);
}

/** Today, as this computer's calendar has it. */
export function localDate(now: Date): string {
  const two = (part: number) => String(part).padStart(2, "0");
  return `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`;
}

/** Both days belong to it. */
export type UsageRange = { start: string; end: string };

/** The last twelve months, made up to whole weeks that end today. */
export function yearUntil(asOf: string): UsageRange {
  const first = monthStart(asOf, -11);
  const count = numberOf(asOf) - numberOf(first) + 1;
  return { start: daysLater(first, -((7 - (count % 7)) % 7)), end: asOf };
}

/** The twelve months before a stretch. */
export const yearBefore = ({ start }: UsageRange): UsageRange => {
  const end = daysLater(start, -1);
  return { start: monthStart(end, -11), end };
};

/** What the cloud is asked for: from this computer's midnight to its next one, or to now. */
export function boundsOf({ start, end }: UsageRange, now: Date): { startTime: string; endTime: string } {
  const midnight = (date: string) => {
    const [year = 0, month = 1, day = 1] = date.split("-").map(Number);
    return new Date(year, month - 1, day);
  };
  const last = midnight(daysLater(end, 1));
  return {
    startTime: midnight(start).toISOString(),
    endTime: (last < now ? last : now).toISOString(),
  };
}

/** Every day of a stretch that was loaded whole. Only there a day that the cloud doesn't name is one without use. */
export function buildUsageInterval(found: readonly UsageDay[], { start, end }: UsageRange): UsageDay[] {
  const totals = Map.groupBy(found, ({ date }) => date);
  return Array.from({ length: numberOf(end) - numberOf(start) + 1 }, (_, index) => {
    const date = daysLater(start, index);
    return { date, total: sumCredits((totals.get(date) ?? []).map(({ total }) => total)) };
  });
}

/** The same by months, each under its first day. One that isn't known whole is left out, unless it was the first of all. */
export const monthsOf = (days: readonly UsageDay[], isBeginning = false): UsageDay[] =>
  [...Map.groupBy(days, ({ date }) => monthStart(date))]
    .map(([date, month]) => ({
      date,
      total: sumCredits(month.map(({ total }) => total)),
    }))
    .filter(({ date }) => isBeginning || date >= (days[0]?.date ?? ""));

/** Round values for an axis, from 0 to the first that reaches the largest. */
export function niceTicks(max: number): number[] {
  if (!(max > 0)) return [0];
  const quarter = max / 4;
  const power = 10 ** Math.floor(Math.log10(quarter));
  const step = [1, 2, 2.5, 5, 10].map((factor) => factor * power).find((size) => size >= quarter) ?? 10 * power;
  return Array.from({ length: Math.ceil(max / step) + 1 }, (_, index) => index * step);
}
