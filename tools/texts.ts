import { existsSync, readFileSync } from "node:fs";
import { basename } from "node:path";
import { parseArgs } from "node:util";
import { i18n } from "#src/i18n/index.ts";
import en from "#src/i18n/locales/en/index.ts";
import { isWhole, type Language, languages } from "#shared/languages.ts";
import { changedSince } from "./changed.ts";
import { changedTexts, leftBehind } from "./changed-texts.ts";
import { filesLike } from "./files-like.ts";
import { compareTranslation, readLanguage, sameAsEnglish } from "./translations.ts";

type Finding = { missing: string[]; unused: string[] };

const keysIn = (value: unknown, path: string): string[] =>
  typeof value === "object" && value !== null && !Array.isArray(value)
    ? Object.entries(value).flatMap(([name, inner]) => keysIn(inner, `${path}.${name}`))
    : [path];

/** "common:retry", "chat:status.thinking" */
const keysOf = (tables: Record<string, object>): string[] =>
  Object.entries(tables).flatMap(([namespace, table]) =>
    Object.entries(table).flatMap(([name, value]) => keysIn(value, `${namespace}:${name}`)),
  );

const literal = /"([\w-]+:)?[\w-]+(\.[\w-]+)*"|`[\w:.-]*(\$\{[^{}`]*\}[\w:.-]*)+`/g;
const hole = /\$\{[^{}]*\}/;

/** Compares the texts with every piece of source that can be a key, whole ("chat:a.b") or in parts (`a.${kind}`). */
export function compareTexts(tables: Record<string, object>, sources: string[]): Finding {
  const keys = keysOf(tables);
  const found = new Set(sources.flatMap((source) => source.match(literal) ?? []).map((quoted) => quoted.slice(1, -1)));
  const whole = new Set([...found].filter((text) => !hole.test(text)));
  const inParts = [...found]
    // Some fixed words must remain, or it could be anything.
    .filter((text) => hole.test(text) && /\w{2}[.:]|[.:]\w{2}/.test(text.replaceAll(new RegExp(hole, "g"), "")))
    .map((text) => ({ text, pattern: new RegExp(`^([\\w-]+:)?${text.split(hole).join("[\\w.-]+")}(\\.|$)`) }));

  const isUsed = (key: string): boolean => {
    const path = key.slice(key.indexOf(":") + 1).replace(/_(zero|one|two|few|many|other)$/, "");
    // A screen may read a whole group at once.
    const groups = path.split(".").map((_, at, names) => names.slice(0, at + 1).join("."));
    const namespace = key.slice(0, key.indexOf(":") + 1);
    return (
      groups.some((group) => whole.has(group) || whole.has(namespace + group)) ||
      inParts.some(({ pattern }) => pattern.test(namespace + path))
    );
  };
  const exists = new Set(keys.flatMap((key) => key.split(".").map((_, at, names) => names.slice(0, at + 1).join("."))));
  const isKey = (text: string) => Object.hasOwn(tables, text.split(":", 1)[0] ?? "") && text.includes(":");
  return {
    missing: [
      ...[...whole].filter((text) => isKey(text) && !exists.has(text) && !exists.has(`${text}_other`)),
      ...inParts
        .filter(({ text, pattern }) => isKey(text) && !keys.some((key) => pattern.test(key)))
        .map((p) => p.text),
    ],
    unused: keys.filter((key) => !isUsed(key)),
  };
}

/** The key behind a text of a source, for each namespace that the source names. */
function keysNamedIn(namespace: string, source: string): RegExp[] {
  const isBound = new RegExp(`(useTranslation|getFixedT)\\([^)]*"${namespace}"|\\bns="${namespace}"`).test(source);
  return (source.match(literal) ?? []).flatMap((quoted) => {
    const text = quoted.slice(1, -1);
    const isWhole = text.startsWith(`${namespace}:`);
    if (!isWhole && (!isBound || text.includes(":"))) return [];
    const key = isWhole ? text.slice(namespace.length + 1) : text;
    // Without a fixed word it is no text, but a name that begins like one.
    if (!/\w/.test(key.replaceAll(new RegExp(hole, "g"), ""))) return [];
    return [
      new RegExp(
        `^${key
          .replaceAll(".", String.raw`\.`)
          .split(hole)
          .join("[\\w.-]+")}(_(zero|one|two|few|many|other))?$`,
      ),
    ];
  });
}

/** Namespaces of which a file uses texts without bringing them, of those that don't come with the first screen. */
export function notBrought(later: Readonly<Record<string, object>>, source: string): string[] {
  return Object.keys(later).filter((namespace) => {
    if (source.includes(`"#src/i18n/${namespace}.ts"`)) return false;
    const keys = Object.entries(later[namespace] ?? {}).flatMap(([name, value]) => keysIn(value, name));
    const named = keysNamedIn(namespace, source);
    return keys.some((key) => named.some((pattern) => pattern.test(key)));
  });
}

/** "npm run texts -- de": all that is left to do in one language. */
function tellLanguage(language: Language): void {
  const [english, own] = [readLanguage("en"), readLanguage(language)];
  const findings = compareTranslation(language, english, own);
  for (const line of [...sameAsEnglish(english, own), ...findings]) process.stdout.write(`${line}\n`);
  process.stdout.write(`${own.size} texts in "${language}", ${findings.length} to fix\n`);
  process.exitCode = findings.length ? 1 : 0;
}

function tellAll(since: string | undefined): void {
  const files = filesLike("src/**/*.{ts,tsx}", ".").filter((file) => !/\.test\.tsx?$|\/locales\//.test(file));
  const sources = files.map((file) => readFileSync(file, "utf8"));
  const { missing, unused } = compareTexts(en, sources);
  const first = Object.keys(i18n.options.resources?.["en"] ?? {});
  const laterFiles = filesLike("src/i18n/locales/en/*.json", ".").filter((file) => !file.endsWith(".first.json"));
  const later = Object.fromEntries(
    laterFiles
      .map((file) => [basename(file, ".json"), file] as const)
      .filter(([name, file]) => !first.includes(name) || existsSync(file.replace(".json", ".first.json")))
      .map(([name, file]) => [name, JSON.parse(readFileSync(file, "utf8")) as object]),
  );
  const without = files.flatMap((file, at) =>
    notBrought(later, sources[at] ?? "").map((namespace) => `${file} needs src/i18n/${namespace}.ts`),
  );
  const english = readLanguage("en");
  const translations = languages
    .filter((language) => language !== "en" && isWhole(language))
    .map((language) => ({ language, findings: compareTranslation(language, english, readLanguage(language)) }))
    .filter(({ findings }) => findings.length);

  for (const key of missing) process.stdout.write(`missing  ${key}\n`);
  for (const file of without) process.stdout.write(`without  ${file}\n`);
  for (const key of unused) process.stdout.write(`unused   ${key}\n`);
  for (const { language, findings } of translations)
    for (const finding of findings) process.stdout.write(`${language.padEnd(5)}  ${finding}\n`);
  // Only a hint: a mended comma changes no meaning.
  for (const { key, before, after, languages } of since ? leftBehind(changedTexts(since)) : [])
    process.stdout.write(`changed  ${key}  "${before}" is now "${after}", but the same in ${languages.join(", ")}\n`);
  const late = translations.map(({ language, findings }) => `, ${findings.length} to fix in ${language}`);
  process.stdout.write(
    `${keysOf(en).length} texts, ${missing.length} missing, ${unused.length} unused${late.join("")}\n`,
  );
  process.exitCode = missing.length + without.length + translations.length + unused.length > 0 ? 1 : 0;
}

if (import.meta.main) {
  const options = { since: { type: "string" } } as const;
  const { values, positionals } = parseArgs({ allowPositionals: true, options });
  const asked = languages.find((language) => language === positionals[0]);
  if (asked) tellLanguage(asked);
  else tellAll(values.since ?? changedSince());
}
