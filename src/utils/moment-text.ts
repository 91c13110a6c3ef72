import { dateText } from "./formats.ts";

/** Day and time of a moment as the user writes them, on this computer's clocks or those of another zone. */
export const momentText = (time: number | string | Date, timeZone?: string, locale?: string): string =>
  dateText(time, { dateStyle: "medium", timeStyle: "short", timeZone }, locale);

/** "14 January", with the year only where it is another one. */
export function dayText(time: string | number, now = Date.now()): string {
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  return dateText(time, { day: "numeric", month: "long", ...(!isThisYear && { year: "numeric" }) });
}
