import { getCurrentResolvedLanguage, uiLocale } from "#src/i18n/index.ts";

/** Making one takes longer than drawing the row of a list that needs it. */
const formats = new Map<string, Intl.NumberFormat>();

/** A number with its decimals as the user writes it: "1.5" or "1,5". */
export function decimalText(value: number, digits: number): string {
  const locale = uiLocale();
  const key = `${locale} ${digits}`;
  let format = formats.get(key);
  if (!format) {
    const decimals = { minimumFractionDigits: digits, maximumFractionDigits: digits };
    formats.set(key, (format = new Intl.NumberFormat(locale, { ...decimals, useGrouping: false })));
  }
  return format.format(value);
}

/** "1.5 GB", "1,5 GB", and in French, where a byte is an octet, "1,5 Go". */
export const sizeText = (value: number, digits: number, unit: string): string =>
  `${decimalText(value, digits)} ${getCurrentResolvedLanguage() === "fr" ? unit.replace("KB", "ko").replace("B", "o") : unit}`;
