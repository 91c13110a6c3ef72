import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { zstdDecompressSync } from "node:zlib";
import { sessionLog } from "../agents/session-log.ts";
import type { DeviceFiles } from "./device-files.ts";
import type { FileEntry } from "./entry.ts";

/** What a device reads of its files, to find them by more than their names. */
const READABLE = new Set(
  (
    ".txt .md .csv .tsv .yaml .yml .json .toml .ini .conf .html .css .xml .svg .log .diff .patch .sql .sh " +
    ".ts .tsx .js .jsx .mjs .py .rb .go .rs .java .kt .swift .c .h .cpp .cs .php .vue"
  ).split(" "),
);
/** Sessions of coding agents, of which only what was said in them counts. */
const SESSION = /\.jsonl(?:\.zst)?$/i;
const LARGEST = 2 * 1024 * 1024;
const LARGEST_SESSION = 32 * 1024 * 1024;

/** A line in a picture, between two corners that are given as parts of its sides. */
type Line = readonly [text: string, left: number, top: number, right: number, bottom: number];

/** What stands in pictures. */
const IN_PICTURES: Record<string, readonly Line[]> = {
  "lake-map.png": [["Lake Velen, car park, hut", 0.3, 0.45, 0.7, 0.55]],
  "IMG_2214.jpg": [
    ["Apple cake", 0.377, 0.22, 0.572, 0.313],
    ["4 sour apples", 0.377, 0.334, 0.544, 0.397],
    ["200 g butter, very soft", 0.377, 0.401, 0.67, 0.463],
    ["180 g sugar, 3 eggs", 0.377, 0.468, 0.626, 0.53],
    ["300 g flour, a pinch of salt", 0.377, 0.534, 0.722, 0.597],
    ["45 minutes at 180 °C", 0.377, 0.601, 0.654, 0.663],
    ["from Mother, 1965", 0.552, 0.681, 0.751, 0.733],
  ],
};

/** The lines that a device has read in a picture, each with its four corners. */
export const linesInPicture = (filename: string) =>
  (IN_PICTURES[filename] ?? []).map(([text, left, top, right, bottom]) => ({
    text,
    box_ratio: [
      [left, top],
      [right, top],
      [right, bottom],
      [left, bottom],
    ],
  }));

/** Whether there is anything to read. Of 100,000 pictures that is known without looking at each. */
export const hasWords = ({ filename, size }: FileEntry): boolean =>
  filename in IN_PICTURES ||
  (SESSION.test(filename) ? size <= LARGEST_SESSION : size <= LARGEST && READABLE.has(extname(filename).toLowerCase()));

/** The text of a file; of a session what the user and the agent have said. */
async function readWords(real: string): Promise<string> {
  if (!SESSION.test(real)) return readFile(real, "utf8");
  const bytes = await readFile(real);
  const lines = (real.endsWith("zst") ? zstdDecompressSync(bytes) : bytes).toString();
  const said = sessionLog(lines).map(({ text }) => text);
  return said.length ? said.join("\n") : lines;
}

export async function wordsIn(files: DeviceFiles, entry: FileEntry) {
  const { path, filename } = entry;
  const written = linesInPicture(filename);
  if (written.length) return { source: "ocr", text: written.map((line) => line.text).join("\n") } as const;
  const real = hasWords(entry) && files.realPath(path);
  const text = real ? await readWords(real).catch(() => "") : "";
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
