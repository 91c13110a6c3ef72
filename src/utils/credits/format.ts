import { factsOf, type Region } from "#shared/regions.ts";
import { uiLocale } from "#src/i18n/index.ts";

/** Three digits behind the mark would read as thousands, so only what is less than one has them. */
export const formatCredits = (amount: number): string =>
  new Intl.NumberFormat(uiLocale(), {
    maximumFractionDigits: Math.abs(amount) < 1 ? 3 : 2,
    roundingMode: "trunc",
  }).format(amount);

/** "14 January", with the year only where it is another one. */
export function formatCreditDate(time: string | number, now = Date.now()): string {
  const date = new Date(time);
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return date.toLocaleDateString(uiLocale(), {
    day: "numeric",
    month: "long",
    ...(!isThisYear && { year: "numeric" }),
  });
}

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
