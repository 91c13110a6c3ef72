import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { numberText } from "./formats.ts";

/** A number with its decimals as the user writes it: "1.5" or "1,5". */
export const decimalText = (value: number, digits: number): string =>
  numberText(value, { minimumFractionDigits: digits, maximumFractionDigits: digits, useGrouping: false });

/** "1.5 GB", "1,5 GB", and in French, where a byte is an octet, "1,5 Go". */
export const sizeText = (value: number, digits: number, unit: string): string =>
  `${decimalText(value, digits)} ${getCurrentResolvedLanguage() === "fr" ? unit.replace("KB", "ko").replace("B", "o") : unit}`;
