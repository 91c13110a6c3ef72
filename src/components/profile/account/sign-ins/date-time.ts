import { uiLocale } from "#src/i18n/index.ts";

/** A moment to the minute, in the form of the interface's language. What isn't a time stands as it came. */
export function formatSecurityDateTime(value: string, locale = uiLocale()): string {
  const time = Date.parse(value);
  if (Number.isNaN(time)) return value;
  const twoDigits = { month: "2-digit", day: "2-digit", hour: "2-digit", minute: "2-digit" } as const;
  return new Intl.DateTimeFormat(locale, { year: "numeric", ...twoDigits }).format(time);
}
