import { existsSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { languages } from "#shared/languages.ts";
import { root } from "./build.ts";
import { changedFiles, git } from "./changed.ts";
import { textsIn } from "./translations.ts";

/** A text that was there before, by its file and key: "chat:title". Without `after` it has gone. */
export type TextChange = { language: string; key: string; before: string; after?: string | undefined };

const LANGUAGE = /^(?:src\/i18n\/locales\/([\w-]+)\/[\w.-]+|shared\/host-texts\/([\w-]+))\.json$/;
const FORM = /_(zero|one|two|few|many|other)$/;

/** The texts of all languages that say something else than at a commit. */
export function changedTexts(since: string): TextChange[] {
  return changedFiles(since).flatMap((file) => {
    const [, pages, host] = LANGUAGE.exec(file) ?? [];
    const language = pages ?? host;
    const before = language && git(["show", `${since}:${file}`]);
    if (!before) return [];
    const name = host ? "host" : basename(file, ".json");
    const textsOf = (json: string) => textsIn(JSON.parse(json), `${name}:`);
    const path = join(root, file);
    const now = new Map(existsSync(path) ? textsOf(readFileSync(path, "utf8")) : []);
    return textsOf(before)
      .map(([key, text]) => ({ language, key, before: text, after: now.get(key) }))
      .filter((change) => change.before !== change.after);
  });
}

/** Texts whose English has changed, with the languages that haven't: they may say something else now. */
export function leftBehind(changes: readonly TextChange[]): (TextChange & { languages: string[] })[] {
  // Languages have different forms for numbers.
  const stem = (key: string) => key.replace(FORM, "");
  const done = new Set(changes.map(({ language, key }) => `${language} ${stem(key)}`));
  return changes
    .filter(({ language, after }) => language === "en" && after !== undefined)
    .map((change) => ({ ...change, languages: languages.filter((other) => !done.has(`${other} ${stem(change.key)}`)) }))
    .filter((change) => change.languages.length);
}

/** Whatever stands between quotes, and in patterns that a test looks for. */
const QUOTES = /"([^"\n]+)"|`([^`\n]+)`|\/((?:[^/\n\\]|\\.)+)\/[a-z]*[,)]/g;
/** Shorter ones stand anywhere. */
const LEAST = 4;
const HOLE = /\{\{\w+\}\}|<\/?\w+\/?>/;

/** Whether somebody who looks for these words would find the text: whole or in part, and with any name in its holes. */
function says(text: string, words: string): boolean {
  const parts = text.split(HOLE);
  if (parts.some((part) => part.includes(words))) return true;
  const fixed = parts.map((part) => part.trim()).filter((part) => part.length >= LEAST);
  return parts.length > 1 && fixed.length > 0 && fixed.every((part) => words.includes(part));
}

/** The words of a test that were found in a text, and aren't any more. */
export function quotes(source: string, changes: readonly TextChange[]): string[] {
  const quoted = [...source.matchAll(QUOTES)].flatMap(([, text, template, pattern]) =>
    text || template ? [text ?? template ?? ""] : (pattern ?? "").split(/\\.|[[\](){}|^$.*+?]/),
  );
  const words = new Set(quoted.map((text) => text.trim()).filter((text) => text.length >= LEAST));
  return [...words].filter((text) =>
    changes.some(({ before, after }) => says(before, text) && !(after !== undefined && says(after, text))),
  );
}
