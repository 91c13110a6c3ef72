import { uiLocale } from "#src/i18n/index.ts";
import { numberText } from "./formats.ts";

/** "41 min", "41分": a figure with its unit, as the user writes it. */
export function unitText(value: number, unit: string, unitDisplay: "short" | "long" = "short"): string {
  const text = numberText(value, { style: "unit", unit, unitDisplay });
  return uiLocale().startsWith("ja") ? text.replace(/\s/g, "") : text;
}
