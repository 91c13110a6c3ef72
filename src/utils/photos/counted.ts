import { uiLocale } from "#src/i18n/index.ts";

/** For texts with a number that may be large: `count` chooses the words, `amount` stands in them. */
export const counted = (count: number): { count: number; amount: string } => ({
  count,
  amount: new Intl.NumberFormat(uiLocale()).format(count),
});
