import { uiLocale } from "#src/i18n/index.ts";

const collators = new Map<string, Intl.Collator>();

/** The order of names in the interface's language, not the system's: Chinese ones by their sound, 2 before 10. */
export function compareNames(one: string, other: string): number {
  const locale = uiLocale();
  const collator = collators.get(locale) ?? new Intl.Collator(locale, { numeric: true });
  collators.set(locale, collator);
  return collator.compare(one, other);
}
