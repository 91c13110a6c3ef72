import { getCurrentResolvedLanguage, t, uiLocale } from "#src/i18n/schedule.ts";
import { dateText } from "../formats.ts";
import { momentText } from "../moment-text.ts";
import {
  type Clock,
  clockText,
  cronClock,
  cronClocks,
  cronFields,
  parseCronDayList,
  parseWeekdayList,
  shiftCronHoursToZone,
} from "./cron-fields.ts";
import type { CronSchedule, OrvellJob, RepeatBudget } from "./job.ts";
import {
  computerTimezone,
  deviceTimezone,
  formatInstantInZone,
  formatUtcOffset,
  instantOfWallTime,
  isSameClock,
  plannedInstant,
  tzOffsetMinutesAt,
  wallTime,
  zonedDateParts,
  zoneName,
} from "./zones.ts";

const ISO_START = /^\d{4}-\d\d-\d\dT\d\d:\d\d/;

const minutesOf = (amount: string, unit: string) => Number(amount) * (/h/i.test(unit) ? 60 : 1);

const DELAY = /^(?:once\s+in\s+)?(\d+(?:\.\d+)?)\s*([mh])$/i;

/** When something happens that was planned as "once in 10m", or only "10m". Undefined for any other schedule. */
export function delayedUntil(schedule: string, writtenAt: number): string | undefined {
  const [, amount, unit = ""] = DELAY.exec(schedule.trim()) ?? [];
  if (amount === undefined || Number.isNaN(writtenAt)) return undefined;
  return new Date(writtenAt + minutesOf(amount, unit) * 60_000).toISOString();
}

/** A schedule as agents and apps write it: "every 30m", "once at 2026-05-26T10:30", "once in 10m" or a cron rule. */
export function parseScheduleString(input: string): CronSchedule | null {
  const display = input.trim();
  const [, amount, unit = ""] = /^every\s+(\d+(?:\.\d+)?)\s*([mh])$/i.exec(display) ?? [];
  const minutes = amount === undefined ? 0 : minutesOf(amount, unit);
  if (minutes > 0) return { kind: "interval", minutes, display };
  const at = /^once\s+at\s+(.+)$/is.exec(display)?.[1] ?? (ISO_START.test(display) ? display : undefined);
  if (at !== undefined) return { kind: "once", run_at: at.trim(), display };
  if (DELAY.test(display)) return { kind: "once", display };
  return cronFields(display) ? { kind: "cron", expr: display, display } : null;
}

export function formatIntervalMinutes(minutes: number): string {
  if (minutes === 1) return t("schedule:frequency.minute");
  if (minutes === 60) return t("schedule:frequency.hour");
  if (minutes === 1440) return t("schedule:frequency.daily");
  if (minutes % 1440 === 0) return t("schedule:frequency.days", { number: minutes / 1440 });
  if (minutes % 60 === 0) return t("schedule:frequency.hours", { number: minutes / 60 });
  return t("schedule:frequency.minutes", { number: minutes });
}

/**
 * "Dec 3, 2026, 10:00" on the clocks of the zone in which tasks are read, or on this computer's. It says whose time
 * it is where computer and device have different ones. `planned` is the zone of a time without an offset.
 */
export function formatLocalDateTimeShort(instant: string, timeZone = computerTimezone(), planned?: string): string {
  const time = plannedInstant(instant, planned);
  if (Number.isNaN(time)) return instant;
  const [own, here, there] = [timeZone, computerTimezone(), deviceTimezone()].map((zone) =>
    tzOffsetMinutesAt(zone, time),
  );
  const text = momentText(time, typeof own === "number" ? timeZone : undefined);
  return (here === there && own === here) || typeof own !== "number" ? text : `${text} (${formatUtcOffset(own)})`;
}

/** The days of a rule, together with the words for its time. */
export function formatCronDayWindow(dow: string, window: string): string | null {
  const days = dow === "*" ? [0, 1, 2, 3, 4, 5, 6] : parseWeekdayList(dow);
  if (!days) return null;
  if (days.length === 7) return t("schedule:rule.dailyWindow", { window });
  if (days.join("") === "12345") return t("schedule:rule.weekdaysWindow", { window });
  if (days.join("") === "06") return t("schedule:rule.weekendsWindow", { window });
  const names = days.map((day) => t(`schedule:rule.weekday_${day as 0}`));
  const separator = t("schedule:rule.weekdaySeparator");
  // "Monday, Wednesday and Friday": a word stands only before the last one.
  const first = names.slice(0, -1).join(/^\s/.test(separator) ? ", " : separator);
  const labels = [first, ...names.slice(-1)].filter(Boolean).join(separator);
  return t("schedule:rule.weeklyWindow", { labels, window });
}

const atClocks = (clocks: readonly Clock[]) =>
  t("schedule:rule.at", { time: new Intl.ListFormat(uiLocale()).format(clocks.map(clockText)) });

/** How far apart the values of an even field are: one for a star. */
function stepOf(field: string, whole: number): number | undefined {
  const step = field === "*" ? 1 : Number(/^\*\/(\d{1,2})$/.exec(field)?.[1] ?? 0);
  return step > 0 && whole % step === 0 ? step : undefined;
}

/** How often a rule runs that has no clock time and no days. */
function evenMinutes([minute = "", hour = "", ...days]: readonly string[] = []): number | undefined {
  if (days.some((field) => field !== "*")) return undefined;
  const minutes = stepOf(minute, 60);
  if (minutes !== undefined) return hour === "*" ? minutes : undefined;
  const hours = stepOf(hour, 24);
  return cronClock(minute, "0") && hours !== undefined ? hours * 60 : undefined;
}

/** Whether clocks go forward over that time on the day of the instant. What is planned for it runs at another one then. */
function isSkipped({ hour, minute }: Clock, instant: number, timezone: string | undefined): boolean {
  const planned = new Date(wallTime(instant, timezone)).setUTCHours(hour, minute, 0, 0);
  return wallTime(instantOfWallTime(planned, timezone), timezone) !== planned;
}

/** Null for rules that no short sentence tells. `instant` is a time at which it runs, where its zone isn't known. */
export function formatCronExpr(expr: string, instant?: string, displayTimezone?: string): string | null {
  const fields = cronFields(expr);
  const every = evenMinutes(fields);
  if (every !== undefined) return formatIntervalMinutes(every);
  const [minute = "", hour = "", date, month, weekdays = ""] = fields ?? [];
  if (date !== "*" || month !== "*") return null;
  const clocks = cronClocks(minute, hour);
  if (!clocks) return null;
  const asWritten = formatCronDayWindow(weekdays, atClocks(clocks));
  const time = Date.parse(instant ?? "");
  if (Number.isNaN(time)) return asWritten;
  const seen = zonedDateParts(new Date(time), displayTimezone);
  if (clocks.some((clock) => seen.hour === clock.hour && seen.minute === clock.minute)) return asWritten;
  if (clocks.some((clock) => isSkipped(clock, time, displayTimezone))) return asWritten;
  // Zones lie quarters of an hour apart. Anything else is a run that came late.
  if ((seen.minute - clocks[0]!.minute) % 15 !== 0) return asWritten;
  return weekdays === "*" && clocks.length === 1 ? formatCronDayWindow("*", atClocks([seen])) : null;
}

type HumanOptions = {
  instant?: string | undefined;
  timezone?: string | null | undefined;
  displayTimezone?: string | undefined;
};

/** Null: the device's own words say it better. */
export function formatScheduleHuman(schedule: CronSchedule | null | undefined, opts: HumanOptions = {}): string | null {
  const { kind, minutes, run_at, expr } = schedule ?? {};
  const { instant, timezone, displayTimezone } = opts;
  if (kind === "interval" && minutes !== undefined && minutes > 0) return formatIntervalMinutes(minutes);
  if (kind === "once") {
    const at = run_at ?? instant;
    return at && !Number.isNaN(plannedInstant(at))
      ? t("schedule:rule.onceAt", { at: formatLocalDateTimeShort(at, displayTimezone, timezone || undefined) })
      : null;
  }
  if (kind !== "cron" || !expr) return null;
  // What runs evenly does so on all clocks.
  const isEven = evenMinutes(cronFields(expr)) !== undefined;
  if (timezone && displayTimezone && timezone !== displayTimezone && !isEven) {
    const reference = Date.parse(instant ?? "");
    const at = Number.isNaN(reference) ? Date.now() : reference;
    const shifted = shiftCronHoursToZone(expr, timezone, displayTimezone, at);
    // A clock time that can't be moved would name the wrong hour.
    return shifted && formatCronExpr(shifted);
  }
  return formatCronExpr(expr, timezone ? undefined : instant, displayTimezone);
}

const MOST_DATES = 4;
/** "1. Januar", "1. April" */
function datesOf(days: readonly number[], months: readonly number[]): string[] | null {
  const count = days.length * months.length;
  if (count === 0 || count > MOST_DATES) return null;
  const format = new Intl.DateTimeFormat(uiLocale(), { month: "long", day: "numeric", timeZone: "UTC" });
  const dates = months.flatMap((month) => days.map((day) => format.format(Date.UTC(2028, month - 1, day))));
  return getCurrentResolvedLanguage() === "fr" ? dates.map((date) => date.replace(/^1 /, "1er ")) : dates;
}

/** Days of the month. `display` is how the device tells the rule. */
function formatMonthly(expr: string, display: string): string | null {
  const [minute = "", hour = "", date = "", month, weekdays] = cronFields(expr) ?? [];
  const clocks = weekdays === "*" ? cronClocks(minute, hour) : null;
  if (!clocks) return null;
  const window = atClocks(clocks);
  if (date === "L" && month === "*") return t("schedule:rule.lastDayWindow", { window });
  const days = parseCronDayList(date, 1, 31);
  if (!days) return null;
  const names = new Intl.ListFormat(uiLocale());
  if (month !== "*") {
    // Devices write English, and shorter than a list of dates: "On the first day of each quarter".
    if (getCurrentResolvedLanguage() === "en" && !cronFields(display)) return null;
    const dates = datesOf(days, parseCronDayList(month ?? "", 1, 12) ?? []);
    return dates && t("schedule:rule.yearlyWindow", { dates: names.format(dates), window });
  }
  const list = names.format(days.map((day) => t("schedule:rule.dayOfMonth", { day })));
  return t("schedule:rule.monthlyWindow", { days: list, window });
}

type JobText = {
  schedule: CronSchedule | null | undefined;
  scheduleDisplay: string;
  nextRunAt?: string | undefined;
  scheduledAt?: string | undefined;
  timezone?: string | null | undefined;
  displayTimezone?: string | undefined;
};

/** A rule whose days can't be moved to other clocks, in the task's own time. */
function formatInOwnTime(expr: string, { scheduleDisplay, timezone, displayTimezone }: JobText): string {
  const isElsewhere =
    timezone &&
    displayTimezone &&
    (tzOffsetMinutesAt(timezone, Date.now()) === null || !isSameClock(timezone, displayTimezone));
  const text = (isElsewhere && formatCronExpr(expr)) || (formatMonthly(expr, scheduleDisplay) ?? scheduleDisplay);
  return isElsewhere ? `${text} (${zoneName(timezone)})` : text;
}

/** In words, or as the device has written it. */
export function formatJobScheduleText(job: JobText): string {
  const { schedule, scheduleDisplay, nextRunAt, scheduledAt, timezone, displayTimezone } = job;
  const instant = schedule?.kind === "once" ? (scheduledAt ?? nextRunAt) : (nextRunAt ?? scheduledAt);
  return (
    formatScheduleHuman(schedule, { instant, timezone, displayTimezone }) ??
    (schedule?.kind === "cron" && schedule.expr ? formatInOwnTime(schedule.expr, job) : scheduleDisplay)
  );
}

export type ScheduleStringOptions = Omit<JobText, "schedule" | "scheduleDisplay"> & {
  displayOverride?: string | undefined;
};

export function formatScheduleString(input: string, opts: ScheduleStringOptions = {}): string {
  const { displayOverride, ...rest } = opts;
  const text = input.trim();
  if (!text) return displayOverride?.trim() ?? "";
  return formatJobScheduleText({
    ...rest,
    schedule: parseScheduleString(text),
    scheduleDisplay: displayOverride || text,
  });
}

export const scheduleToHuman = (job: OrvellJob, displayTimezone: string): string =>
  formatJobScheduleText({
    schedule: job.schedule && { ...parseScheduleString(job.schedule.display), ...job.schedule },
    scheduleDisplay: job.schedule_display ?? job.schedule?.display ?? job.schedule?.expr ?? "",
    nextRunAt: job.next_run_at,
    timezone: job.timezone,
    displayTimezone,
  });

export function formatRepeatLabel({ times, completed }: RepeatBudget): string {
  if (times === null) return t("schedule:repeat.forever");
  if (times === 1) return t("schedule:repeat.onceLabel");
  const ended = completed >= times ? t("schedule:repeat.ended") : "";
  return t("schedule:repeat.times", { times, completed, total: times, ended });
}

const DAY = 86_400_000;

/** "Today, 16:00", "Fri, 18:00", "1 Jan, 09:00": when something comes or was, in the zone in which tasks are read. */
export function formatNextRun(instant: string | undefined, timezone: string, now = Date.now()): string {
  const time = Date.parse(instant ?? "");
  if (Number.isNaN(time)) return "";
  const [date, clock] = formatInstantInZone(time, timezone).split(" ") as [string, string];
  const [day, today] = [date, formatInstantInZone(now, timezone).slice(0, 10)].map((one) => Date.parse(one));
  const away = Math.round((day! - today!) / DAY);
  const format = (options: Intl.DateTimeFormatOptions) => dateText(day!, { ...options, timeZone: "UTC" });
  const otherYear = date.slice(0, 4) !== formatInstantInZone(now, timezone).slice(0, 4) && Math.abs(away) > 180;
  const name =
    Math.abs(away) <= 1
      ? t(`schedule:day.${away === 0 ? "today" : away === 1 ? "tomorrow" : "yesterday"}`)
      : away > 1 && away < 7
        ? format({ weekday: "short" })
        : format({ day: "numeric", month: "short", ...(otherYear && { year: "numeric" }) });
  return t("schedule:day.at", { day: name, time: clock });
}

/** How often something happens, without its time; empty for what happens once and for rules that need more words. */
export function formatScheduleFrequency(text: string): string {
  const schedule = parseScheduleString(text);
  if (schedule?.minutes !== undefined) return formatIntervalMinutes(schedule.minutes);
  const [minute = "", hour = "", date, month, weekdays = ""] = cronFields(schedule?.expr ?? "") ?? [];
  if (date !== "*" || month !== "*" || !cronClock(minute, hour)) return "";
  return formatCronDayWindow(weekdays, "")?.trim() ?? "";
}
