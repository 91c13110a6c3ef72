import { BoundedMap } from "#shared/bounded-map.ts";
import { Listeners } from "#shared/listeners.ts";

/** Times of scheduled tasks in the zones that they are planned and read in. */
const MINUTE = 60_000;
const DAY = 86_400_000;

// A formatter costs a hundred times what it formats, and lists ask for each of their rows.
const formats = new BoundedMap<string, Intl.DateTimeFormat | null>(64);

function formatOf(zone: string): Intl.DateTimeFormat | null {
  const known = formats.get(zone);
  if (known !== undefined) return known;
  let format: Intl.DateTimeFormat | null = null;
  try {
    format = new Intl.DateTimeFormat("en-US", {
      timeZone: zone,
      calendar: "gregory",
      numberingSystem: "latn",
      hourCycle: "h23",
      year: "numeric",
      month: "numeric",
      day: "numeric",
      hour: "numeric",
      minute: "numeric",
      second: "numeric",
    });
  } catch {
    // No zone of that name.
  }
  formats.set(zone, format);
  return format;
}

/** How far a zone is ahead of UTC at that instant. Null for a zone that nobody knows. */
export function tzOffsetMinutesAt(timezone: string, utcMs: number): number | null {
  const format = timezone ? formatOf(timezone) : null;
  if (!format || !(Math.abs(utcMs) < 8.64e15)) return null;
  const part: Record<string, number> = {};
  for (const { type, value } of format.formatToParts(utcMs)) part[type] = Number(value);
  const { year = NaN, month = NaN, day = NaN, hour = NaN, minute = NaN, second = NaN } = part;
  const wall = Date.UTC(year, month - 1, day, hour % 24, minute, second);
  const offset = Math.round((wall - utcMs) / MINUTE);
  return Number.isNaN(offset) ? null : offset;
}

/** A zone that nobody knows counts as the computer's. */
const offsetAt = (utcMs: number, timezone: string | undefined): number =>
  (timezone ? tzOffsetMinutesAt(timezone, utcMs) : null) ?? -new Date(utcMs).getTimezoneOffset();

/** What clocks and calendars show there, as if it were UTC. */
export const wallTime = (utcMs: number, timezone?: string): number => utcMs + offsetAt(utcMs, timezone) * MINUTE;

/** When clocks show that time there. One that is skipped comes with the change of the clock, one that comes twice is the first. */
export function instantOfWallTime(wall: number, timezone?: string): number {
  const [before, after] = [wall - DAY, wall + DAY].map((near) => wall - offsetAt(near, timezone) * MINUTE);
  const fitting = [before!, after!].filter((instant) => wallTime(instant, timezone) === wall);
  return fitting.length ? Math.min(...fitting) : before!;
}

/** Hour, minute and weekday (Sunday is 0) of an instant in a zone. */
export function zonedDateParts(date: Date, timezone?: string): { hour: number; minute: number; day: number } {
  const wall = new Date(wallTime(date.getTime(), timezone));
  return { hour: wall.getUTCHours(), minute: wall.getUTCMinutes(), day: wall.getUTCDay() };
}

/** "UTC+8", "UTC-3:30" */
export function formatUtcOffset(minutes: number): string {
  const [hours, rest] = [Math.floor(Math.abs(minutes) / 60), Math.abs(minutes) % 60];
  return `UTC${minutes < 0 ? "-" : "+"}${hours}${rest ? `:${String(rest).padStart(2, "0")}` : ""}`;
}

type Options = { seconds?: boolean; withZone?: boolean };

export function formatInstantInZone(utcMs: number, timezone?: string, { seconds, withZone }: Options = {}): string {
  const offset = offsetAt(utcMs, timezone);
  const text = new Date(utcMs + offset * MINUTE).toISOString().replace("T", " ");
  return (withZone ? `（${formatUtcOffset(offset)}）` : "") + text.slice(0, seconds ? 19 : 16);
}

/** "14:05" in a zone; undefined for a time that can't be read. */
export function formatClockInZone(instant: string | null | undefined, timezone?: string): string | undefined {
  const time = Date.parse(instant ?? "");
  return Number.isNaN(time) ? undefined : formatInstantInZone(time, timezone).slice(11);
}

const QUARTERS = [0, 90, 180, 270, 365];

/** Whether clocks of both zones show the same time, now and in a year's seasons. */
export const isSameClock = (one: string, other: string, nowMs = Date.now()): boolean =>
  QUARTERS.every((days) => {
    const [a, b] = [one, other].map((zone) => tzOffsetMinutesAt(zone, nowMs + days * DAY));
    return a === null || b === null || a === b;
  });

/** Whether a task runs by another clock than the device's. What happens once happens at its instant. */
export const offsetMismatches = (
  schedule: { kind?: string } | null | undefined,
  timezone: string | null | undefined,
  deviceTz: string,
  nowMs: number,
): boolean => schedule?.kind !== "once" && !isSameClock(timezone || deviceTz, deviceTz, nowMs);

export const computerTimezone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** A zone by the name that browsers list. Devices may call it by another: Asia/Kolkata for Asia/Calcutta. */
export const listedZone = (timezone: string): string => formatOf(timezone)?.resolvedOptions().timeZone ?? timezone;

/** "America/New York" */
export const zoneName = (timezone: string): string => timezone.replaceAll("_", " ");

let told: string | undefined;
const changes = new Listeners();
export const onDeviceTimezone = (listener: () => void): (() => void) => changes.add(listener);

/** What the connected device itself has told. */
export const toldTimezone = (): string | undefined => told;
/** The zone of the connected device, in which its tasks are planned. The computer's until the device has told. */
export const deviceTimezone = (): string => told ?? computerTimezone();

/** When something is planned for. A time without an offset is that of the clocks by which the task runs. */
export function plannedInstant(text = "", timezone = deviceTimezone()): number {
  const [, day, clock] = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)$/.exec(text.trim()) ?? [];
  return day ? instantOfWallTime(Date.parse(`${day}T${clock}Z`), timezone) : Date.parse(text);
}

/** Told for each connection, and when the zone is set. */
export function learnDeviceTimezone(timezone: string | undefined): void {
  const known = timezone && formatOf(timezone) ? timezone : undefined;
  if (known === told) return;
  told = known;
  changes.tell();
}
