import { joined } from "../joined.ts";
import { isWhole, type Language, languageOf } from "../languages.ts";
import de from "./de.json" with { type: "json" };
import en from "./en.json" with { type: "json" };
import es from "./es.json" with { type: "json" };
import fr from "./fr.json" with { type: "json" };
import it from "./it.json" with { type: "json" };
import ja from "./ja.json" with { type: "json" };
import ko from "./ko.json" with { type: "json" };
import zhCN from "./zh-CN.json" with { type: "json" };
import zhTW from "./zh-TW.json" with { type: "json" };

export type HostTexts = typeof en;
const tables: Record<Language, object> = { en, "zh-CN": zhCN, "zh-TW": zhTW, de, es, fr, it, ja, ko };
const shown = new Map<Language, HostTexts>();

/** The language that the host speaks where the pages or the system have `locale`. */
export const hostLanguage = (locale: string): Language => {
  const language = languageOf(locale) ?? "en";
  return isWhole(language) ? language : "en";
};

/** What the host says by itself, in menus, questions and pages of its own, for a language tag of pages or system. */
export function hostTexts(locale: string): HostTexts {
  const language = hostLanguage(locale);
  const texts = shown.get(language) ?? joined(tables[language], en);
  shown.set(language, texts);
  return texts;
}

/** "{{name}}" in a text gives way to what it stands for. */
export const fillText = (text: string, values: Readonly<Record<string, string | number>>): string =>
  text.replaceAll(/\{\{(\w+)\}\}/g, (hole, name: string) => String(values[name] ?? hole));

/** The text for one or for many: `name` stands for "name_one" and "name_other". */
export function countText<Texts extends object>(
  texts: Texts,
  name: keyof { [Key in keyof Texts as Key extends `${infer Name}_other` ? Name : never]: true } & string,
  count: number,
  locale: string,
): string {
  const form = new Intl.PluralRules(hostLanguage(locale)).select(count);
  const forms = texts as Readonly<Record<string, string>>;
  return fillText(forms[`${name}_${form}`] ?? forms[`${name}_other`] ?? "", { count });
}
