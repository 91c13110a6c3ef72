import { dateText } from "./formats.ts";

/** Day and time of a moment as the user writes them, on this computer's clocks or those of another zone. */
export const momentText = (time: number | string | Date, timeZone?: string, locale?: string): string =>
  dateText(time, { dateStyle: "medium", timeStyle: "short", timeZone }, locale);

const HALF_A_YEAR_MS = 180 * 86_400_000;

/** "14 Jan", where there is little room. The year comes with it only where one could think of another. */
export function shortDayText(time: string | number, now = Date.now()): string {
  const isFar = Math.abs(now - new Date(time).getTime()) > HALF_A_YEAR_MS;
  return dateText(time, { day: "numeric", month: "short", ...(isFar && { year: "numeric" }) });
}

/** "14 January", with the year only where it is another one. */
export function dayText(time: string | number, now = Date.now()): string {
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  return dateText(time, { day: "numeric", month: "long", ...(!isThisYear && { year: "numeric" }) });
}
