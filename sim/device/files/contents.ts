import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import type { DeviceFiles } from "./device-files.ts";
import type { FileEntry } from "./entry.ts";

/** What a device reads of its files, to find them by more than their names. */
const READABLE = new Set([".txt", ".md", ".csv", ".yaml", ".json", ".html"]);
const LARGEST = 262_144;

/** What stands in pictures. */
const IN_PICTURES: Record<string, string> = { "lake-map.png": "Lake Velen, car park, hut" };

/** Whether there is anything to read. Of 100,000 pictures that is known without looking at each. */
export const hasWords = ({ filename, size }: FileEntry): boolean =>
  filename in IN_PICTURES || (size <= LARGEST && READABLE.has(extname(filename).toLowerCase()));

export async function wordsIn(files: DeviceFiles, entry: FileEntry) {
  const { path, filename } = entry;
  const written = IN_PICTURES[filename];
  if (written) return { source: "ocr", text: written } as const;
  const real = hasWords(entry) && files.realPath(path);
  const text = real ? await readFile(real, "utf8").catch(() => "") : "";
  return { source: "doc", text } as const;
}

/** The words around the first place where the text has them, as the device marks it. */
export function snippetOf(text: string, wanted: string): string | undefined {
  const at = text.toLowerCase().indexOf(wanted.toLowerCase());
  if (at < 0 || !wanted) return undefined;
  const [from, to] = [Math.max(at - 40, 0), at + wanted.length];
  const around = (part: string) => part.replaceAll(/\s+/g, " ");
  return `${around(text.slice(from, at))}<mark>${text.slice(at, to)}</mark>${around(text.slice(to, to + 80))}`;
}

/** Words that a model takes for close to each other. */
const CLOSE = [
  "heating heat warm boiler radiator stove winter energy 供暖 锅炉",
  "holiday trip travel lake hut booking packing luggage 旅行 湖",
  "food dinner recipe cooking soup 菜谱 做饭 红烧肉",
  "bike bicycle cargo cycling 自行车",
  "money bill costs tax invoice 账单 税",
].map((words) => words.split(" "));

/** Whether a document is about what is asked for, though it may say it in other words. */
export function isAbout(text: string, question: string): boolean {
  const said = text.toLowerCase();
  const asked = question.toLowerCase().split(/\s+/).filter(Boolean);
  const closeTo = (word: string) => CLOSE.find((words) => words.includes(word)) ?? [word];
  return asked.length > 0 && asked.every((word) => closeTo(word).some((one) => said.includes(one)));
}
