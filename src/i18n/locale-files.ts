import { isRecord } from "#shared/readers.ts";
import type { Language } from "./languages.ts";
import type { TextFile } from "./tables.ts";

const files = import.meta.glob<{ default: object }>(["./locales/*/*.json", "!./locales/en/*.json"]);

/** Spanish, French and Italian have a form for whole millions. Where a text has none of its own, the usual one serves. */
function withFormForMillions(table: object): object {
  const own = Object.entries(table).map(([name, value]: [string, unknown]) => [
    name,
    isRecord(value) ? withFormForMillions(value) : value,
  ]);
  const usual = own.map(([name, value]) => [String(name).replace(/_other$/, "_many"), value]);
  return { ...Object.fromEntries(usual), ...Object.fromEntries(own) };
}

/** The texts of a file in a language other than English; none where the file isn't there yet. */
export async function readTexts(language: Language, file: TextFile): Promise<object> {
  const texts = (await files[`./locales/${language}/${file}.json`]?.())?.default ?? {};
  const { pluralCategories } = new Intl.PluralRules(language).resolvedOptions();
  return pluralCategories.includes("many") ? withFormForMillions(texts) : texts;
}
