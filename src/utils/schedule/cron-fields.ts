import { tzOffsetMinutesAt } from "./zones.ts";

/** The five fields of a cron rule. */
export const cronFields = (expr: string): string[] | undefined => {
  const fields = expr.trim().split(/\s+/);
  return fields.length === 5 ? fields : undefined;
};

/** A single whole number within the bounds; lists, ranges, steps and names are none. */
export function parseSingleInt(text: string, min: number, max: number): number | null {
  const value = /^\d{1,4}$/.test(text) ? Number(text) : -1;
  return value >= min && value <= max ? value : null;
}

const ascending = (days: Iterable<number>) => [...new Set(days)].toSorted((one, other) => one - other);
const upTo = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => from + at);

function listOfDays(field: string, min: number, max: number): number[] | null {
  const days: number[] = [];
  for (const part of field.split(",")) {
    const [, from = "", to = from] = /^\s*(\d+)(?:-(\d+))?\s*$/.exec(part) ?? [];
    const [first, last] = [parseSingleInt(from, min, max), parseSingleInt(to, min, max)];
    if (first === null || last === null || first > last) return null;
    days.push(...upTo(first, last));
  }
  return days;
}

/** Days of the week, Sunday as 0 and 7. Null for names, steps and wildcards. */
export function parseWeekdayList(token: string): number[] | null {
  const days = listOfDays(token, 0, 7);
  return days && ascending(days.map((day) => day % 7));
}

/** The days that a form can show; it knows Sunday as 0 alone. */
export function parseCronDayList(field: string, min: number, max: number): number[] | null {
  const days = /^[\d,-]+$/.test(field) ? listOfDays(field, min, max) : null;
  return days && ascending(days);
}

/** What was chosen in a form. Without a day there is no plan. */
export function normalizeDayList(values: readonly string[], min: number, max: number): number[] | null {
  const days = values.map((value) => (value.length <= 2 ? parseSingleInt(value, min, max) : null));
  return days.length && !days.includes(null) ? ascending(days as number[]) : null;
}

export const cronDayField = (values: readonly string[], min: number, max: number): string | null =>
  normalizeDayList(values, min, max)?.join(",") ?? null;

export type Clock = { hour: number; minute: number };

/** The one clock time of a rule. */
export function cronClock(minute: string, hour: string): Clock | null {
  const [m, h] = [parseSingleInt(minute, 0, 59), parseSingleInt(hour, 0, 23)];
  return m === null || h === null ? null : { hour: h, minute: m };
}

const two = (value: number) => String(value).padStart(2, "0");
export const clockText = ({ hour, minute }: Clock): string => `${two(hour)}:${two(minute)}`;

export function parseClock(time: string): Clock | null {
  const [, hour = "", minute = ""] = /^\s*(\d{1,2}):(\d{2})\s*$/.exec(time) ?? [];
  return cronClock(minute, hour);
}

/** The same rule on the clocks of another zone, as they stand at that instant. Null for what has no single time. */
export function shiftCronExprToZone(expr: string, fromTz: string, toTz: string, atMs = Date.now()): string | null {
  const [minute = "", hour = "", date, month, weekdays = ""] = cronFields(expr) ?? [];
  const clock = date === "*" && month === "*" ? cronClock(minute, hour) : null;
  const [from, to] = [tzOffsetMinutesAt(fromTz, atMs), tzOffsetMinutesAt(toTz, atMs)];
  if (!clock || from === null || to === null) return null;
  if (from === to) return expr;
  const total = clock.hour * 60 + clock.minute + to - from;
  const days = Math.floor(total / 1440);
  const time = total - days * 1440;
  const shifted = `${time % 60} ${Math.floor(time / 60)} * *`;
  if (weekdays === "*") return `${shifted} *`;
  const list = parseWeekdayList(weekdays);
  return list && `${shifted} ${ascending(list.map((day) => (day + days + 7) % 7)).join(",")}`;
}
