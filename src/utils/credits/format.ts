import { factsOf, type Region } from "#shared/regions.ts";
import { uiLocale } from "#src/i18n/index.ts";
import { dayText } from "../moment-text.ts";

/** Three digits behind the mark would read as thousands, so only what is less than one has them. */
const creditFormat = (amount: number) =>
  new Intl.NumberFormat(uiLocale(), {
    maximumFractionDigits: Math.abs(amount) < 1 ? 3 : 2,
    roundingMode: "trunc",
  });
export const formatCredits = (amount: number): string => creditFormat(amount).format(amount);

/** The same in two parts: whole credits, and what is behind them with its mark. */
export function splitCredits(amount: number): [whole: string, rest: string] {
  const parts = creditFormat(amount).formatToParts(amount);
  const mark = parts.findIndex(({ type }) => type === "decimal");
  const text = (some: typeof parts) => some.map(({ value }) => value).join("");
  return mark < 0 ? [text(parts), ""] : [text(parts.slice(0, mark)), text(parts.slice(mark))];
}

export const formatCreditDate = dayText;

export const priceFormat = (price: number, region: Region) =>
  ({
    style: "currency",
    currency: factsOf(region).currency,
    currencyDisplay: "narrowSymbol",
    minimumFractionDigits: price % 100 ? 2 : 0,
    maximumFractionDigits: 2,
  }) as const;

/** A price in hundredths of the region's currency. */
export const formatPrice = (price: number, region: Region): string =>
  new Intl.NumberFormat(uiLocale(), priceFormat(price, region)).format(price / 100);
