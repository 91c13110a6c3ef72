import type { Device } from "../device.ts";
import { WORDS } from "./words.ts";

const told = (value: unknown): unknown => {
  if (typeof value === "string") return Object.hasOwn(WORDS, value) ? WORDS[value] : value;
  if (Array.isArray(value)) return value.map(told);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, told(one)]));
};

/** What lies on a device at first, in the language of its home. Names of fields stay. */
export const inLanguageOf = <T>({ language }: Pick<Device, "language">, seed: T): T =>
  language === "zh" ? (told(seed) as T) : seed;

/** The same for the texts of a page, which stand between its tags or quotation marks. */
export const pageInLanguageOf = ({ language }: Pick<Device, "language">, html: string): string =>
  language === "zh"
    ? html.replace(/(?<=[>"]\s*)[^\s<>"][^<>"]*?(?=\s*[<"])/g, (text) => WORDS[text.replace(/\s+/g, " ")] ?? text)
    : html;
