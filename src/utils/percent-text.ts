import { uiLocale } from "#src/i18n/index.ts";

/** "62%", "62 %" in German: a share of 100 as the user writes it. */
export const percentText = (percent: number): string =>
  (Math.round(percent) / 100).toLocaleString(uiLocale(), { style: "percent" });
