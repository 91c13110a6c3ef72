import { uiLocale } from "#src/i18n/index.ts";

/** Day and time of a moment as the user writes them. */
export const momentText = (time: number | string | Date): string =>
  new Date(time).toLocaleString(uiLocale(), { dateStyle: "medium", timeStyle: "short" });
