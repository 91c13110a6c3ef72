import { uiLocale } from "#src/i18n/index.ts";

/** Day and time of a moment as the user writes them, on this computer's clocks or those of another zone. */
export const momentText = (time: number | string | Date, timeZone?: string, locale = uiLocale()): string =>
  new Date(time).toLocaleString(locale, { dateStyle: "medium", timeStyle: "short", timeZone });

/** "14 January", with the year only where it is another one. */
export function dayText(time: string | number, now = Date.now()): string {
  const date = new Date(time);
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return date.toLocaleDateString(uiLocale(), {
    day: "numeric",
    month: "long",
    ...(!isThisYear && { year: "numeric" }),
  });
}
