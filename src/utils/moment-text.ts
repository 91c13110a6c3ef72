import { uiLocale } from "#src/i18n/index.ts";

/** Day and time of a moment as the user writes them. */
export const momentText = (time: number | string | Date): string =>
  new Date(time).toLocaleString(uiLocale(), { dateStyle: "medium", timeStyle: "short" });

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
