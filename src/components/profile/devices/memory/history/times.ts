import { uiLocale } from "#src/i18n/index.ts";

export const timeOf = (time: number): string =>
  new Intl.DateTimeFormat(uiLocale(), { hour: "2-digit", minute: "2-digit", hourCycle: "h23" }).format(time);

const noonOf = (day: string) => new Date(`${day}T12:00:00`);

/** "Monday, 7 December" */
export const longDay = (day: string): string =>
  new Intl.DateTimeFormat(uiLocale(), { weekday: "long", day: "numeric", month: "long" }).format(noonOf(day));

/** "Mon" and "7" */
export const shortDay = (day: string): { weekday: string; date: string } => ({
  weekday: new Intl.DateTimeFormat(uiLocale(), { weekday: "short" }).format(noonOf(day)),
  date: String(noonOf(day).getDate()),
});
