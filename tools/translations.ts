import { existsSync, globSync, readFileSync } from "node:fs";
import { basename } from "node:path";
import type { Language } from "#shared/languages.ts";

type Texts = ReadonlyMap<string, string>;

export const textsIn = (value: unknown, path: string): [string, string][] =>
  typeof value === "string"
    ? [[path, value]]
    : Object.entries(value as object).flatMap(([name, inner]) =>
        textsIn(inner, path + (path.endsWith(":") ? "" : ".") + name),
      );

const FORM = /_(zero|one|two|few|many|other)$/;
/** "{{count}}" and "<link>": what a translation takes over as it is. */
const fixedParts = (text: string) => new Set(text.match(/\{\{\w+\}\}|<\/?\w+\/?>/g));

/** The characters of Taiwan, as its own encoding lists them. Simplified ones aren't among them. */
function taiwanese(): ReadonlySet<string> {
  const big5 = new TextDecoder("big5");
  const cells = Array.from({ length: 0xf9_d5 - 0xa4_40 + 1 }, (_, at) => 0xa4_40 + at);
  // What Hong Kong has added stands in between.
  const own = cells.filter((cell) => cell <= 0xc6_7e || cell >= 0xc9_40);
  return new Set(own.map((cell) => big5.decode(Uint8Array.of(cell >> 8, cell & 0xff))));
}

/** Names that have no blank beside a Chinese or Japanese character: "删除{{name}}". The pages take it away where it is too much. */
const NAMES = "account|agent|app|device|name|platform|service";
const crowded = new RegExp(
  String.raw`[\u3040-\u30ff\u4e00-\u9fff]\u2068?\{\{(${NAMES})\}\}|\{\{(${NAMES})\}\}\u2069?[\u3040-\u30ff\u4e00-\u9fff]`,
);

/** The texts of a language, by file and key: "chat.first:composer.write". What the host says is the file "host". */
export function readLanguage(language: Language): Texts {
  const files = globSync(`src/i18n/locales/${language}/*.json`).map((path) => [basename(path, ".json"), path] as const);
  const host = `shared/host-texts/${language}.json`;
  return new Map(
    [...files, ["host", host] as const]
      .filter(([, path]) => existsSync(path))
      .toSorted(([one], [other]) => (one < other ? -1 : 1))
      .flatMap(([file, path]) => textsIn(JSON.parse(readFileSync(path, "utf8")), `${file}:`)),
  );
}

/** What a translation lacks, has too much, or has otherwise than English: "missing  chat:title". */
export function compareTranslation(language: Language, english: Texts, own: Texts): string[] {
  const plural = new Intl.PluralRules(language);
  const forms = plural.resolvedOptions().pluralCategories;
  const findings: string[] = [];
  const letters = language === "zh-TW" ? taiwanese() : undefined;
  const foreign = (text: string) => text.match(/\p{Script=Han}/gu)?.filter((letter) => letters?.has(letter) === false);
  const expected = new Set<string>();
  /** The text for one may say less than the one for many: "1 file", "this file". */
  const expect = (key: string, text: string, least = text) => {
    expected.add(key);
    const translated = own.get(key);
    if (!translated) return findings.push(`missing  ${key}  ${text}`);
    const [allowed, needed, found] = [fixedParts(text), fixedParts(least), fixedParts(translated)];
    const faults = [
      ...[...needed].filter((part) => !found.has(part)).map((part) => `without ${part}`),
      ...[...found].filter((part) => !allowed.has(part)).map((part) => `with ${part}`),
      ...(foreign(translated) ?? []).map((letter) => `with ${letter}`),
      ...(crowded.test(translated) ? ["without a blank beside a name"] : []),
      ...(least !== text && plural.select(0) === "one" && /\b1\b/.test(translated) ? ["with 1, also for 0"] : []),
    ];
    return faults.length && findings.push(`wrong    ${key}  ${faults.join(", ")}: ${translated}`);
  };
  for (const [key, text] of english) {
    const stem = key.replace(FORM, "");
    const hasForms = stem !== key || (text.includes("{{count}}") && own.has(`${key}_other`));
    if (!hasForms) expect(key, text);
    else if (stem === key || key.endsWith("_other")) {
      for (const form of forms) {
        // Where whole millions have no form of their own, the usual one serves.
        if (form !== "many" || own.has(`${stem}_many`))
          expect(`${stem}_${form}`, text, form === "one" ? (english.get(`${stem}_one`) ?? "") : text);
      }
    }
  }
  return [...findings, ...[...own.keys()].filter((key) => !expected.has(key)).map((key) => `unused   ${key}`)];
}

/** Texts with words in them that are the same as in English: names, or forgotten. */
export const sameAsEnglish = (english: Texts, own: Texts): string[] =>
  [...own]
    .filter(([key, text]) => english.get(key) === text && /\p{L}{2}/u.test(text.replaceAll(/\{\{\w+\}\}/g, "")))
    .map(([key, text]) => `same     ${key}  ${text}`);
