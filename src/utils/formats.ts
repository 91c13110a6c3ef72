import { BoundedMap } from "#shared/bounded-map.ts";
import { uiLocale } from "#src/i18n/index.ts";

/** Making one takes longer than drawing the row of a list that needs it. */
const dates = new BoundedMap<string, Intl.DateTimeFormat>(128);
const numbers = new BoundedMap<string, Intl.NumberFormat>(128);

/** Who travels takes the computer into another zone, and a format stays in that of its time. */
const zoneOfNow = () => [0, 6].map((month) => new Date(2026, month).getTimezoneOffset());

/** A moment or a day in the user's language; nothing for what is no time. */
export function dateText(
  time: number | string | Date,
  options: Intl.DateTimeFormatOptions,
  locale = uiLocale(),
): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "";
  const key = JSON.stringify([locale, options, !options.timeZone && zoneOfNow()]);
  const format = dates.get(key) ?? new Intl.DateTimeFormat(locale, options);
  dates.set(key, format);
  return format.format(date);
}

export function numberText(value: number, options: Intl.NumberFormatOptions = {}): string {
  const key = JSON.stringify([uiLocale(), options]);
  const format = numbers.get(key) ?? new Intl.NumberFormat(uiLocale(), options);
  numbers.set(key, format);
  return format.format(value);
}
