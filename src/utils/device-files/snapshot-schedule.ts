import { isRecord } from "#shared/readers.ts";

export const SCHEDULE_MODES = ["daily", "weekly", "monthly"] as const;
/** "once" is one run a day; the others are repeated from the first time on. */
export const SCHEDULE_INTERVALS = ["once", "1h", "2h", "4h", "6h", "12h"] as const;
/** 0 is Sunday. */
export const WEEKDAY_VALUES = [1, 2, 3, 4, 5, 6, 0] as const;

export type ScheduleMode = (typeof SCHEDULE_MODES)[number];
export type ScheduleInterval = (typeof SCHEDULE_INTERVALS)[number];

/** When the device takes snapshots by itself. Every field always has a value. */
export type ScheduleForm = {
  mode: ScheduleMode;
  interval: ScheduleInterval;
  time: string;
  weekdays: readonly number[];
  monthlyDay: number;
};
export type SchedulePayload =
  | { day: number; time: string }
  | { weekdays: readonly number[]; interval: ScheduleInterval; time: string }
  | { interval: "once"; time: string }
  | { interval: ScheduleInterval; startTime: string };

const EVERY_DAY = [0, 1, 2, 3, 4, 5, 6];
const MIDNIGHT = "00:00";

const timeIn = (value: unknown): string | undefined =>
  typeof value === "string" && /^(?:[01]\d|2[0-3]):[0-5]\d$/.test(value) ? value : undefined;
const intervalIn = (value: unknown): ScheduleInterval => SCHEDULE_INTERVALS.find((one) => one === value) ?? "once";
const wholeWithin = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most;

function recordIn(payload: string | null | undefined): Readonly<Record<string, unknown>> {
  try {
    const value: unknown = JSON.parse(payload ?? "");
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/** What can't be read becomes a sound value, so that whatever the form shows can be saved. */
export function parseSchedulePayload(mode: string, payload?: string | null): ScheduleForm {
  const said = recordIn(payload);
  const known = SCHEDULE_MODES.find((one) => one === mode) ?? "daily";
  const form: ScheduleForm = { mode: known, interval: "once", time: MIDNIGHT, weekdays: EVERY_DAY, monthlyDay: 1 };
  const time = timeIn(said["time"]);
  const startTime = timeIn(said["startTime"]);
  if (known === "monthly") {
    const day = typeof said["day"] === "string" ? Number(said["day"]) : said["day"];
    return { ...form, time: time ?? MIDNIGHT, monthlyDay: wholeWithin(day, 1, 31) ? day : 1 };
  }
  const interval = intervalIn(said["interval"]);
  if (known === "weekly") {
    const listed: unknown[] = Array.isArray(said["weekdays"]) ? said["weekdays"] : [];
    const days = [...new Set(listed.filter((day) => wholeWithin(day, 0, 6)))].toSorted((a, b) => a - b);
    return { ...form, interval, time: time ?? startTime ?? MIDNIGHT, weekdays: days.length > 0 ? days : EVERY_DAY };
  }
  return { ...form, interval, time: (interval === "once" ? time : startTime) ?? MIDNIGHT };
}

export function serializeSchedulePayload(form: ScheduleForm): SchedulePayload {
  const { mode, interval, time, weekdays, monthlyDay } = form;
  if (mode === "monthly") return { day: monthlyDay, time };
  if (mode === "weekly") return { weekdays, interval, time };
  return interval === "once" ? { interval, time } : { interval, startTime: time };
}

/** The last day stays in, or there would be no run at all. */
export function toggledWeekday(weekdays: readonly number[], day: number): readonly number[] {
  if (!weekdays.includes(day)) return [...weekdays, day].toSorted((a, b) => a - b);
  return weekdays.length > 1 ? weekdays.filter((one) => one !== day) : weekdays;
}
