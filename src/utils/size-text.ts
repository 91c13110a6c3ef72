import { getCurrentResolvedLanguage, uiLocale } from "#src/i18n/index.ts";

/** "1.5" and "MB" as the user writes them: "1,5 MB" in German, "1,5 Mo" in French. */
export function sizeText(amount: string | number, unit: string): string {
  const decimal = (0.5).toLocaleString(uiLocale()).charAt(1);
  const own = getCurrentResolvedLanguage() === "fr" ? unit.replace("KB", "ko").replace("B", "o") : unit;
  return `${String(amount).replace(".", decimal)} ${own}`;
}
