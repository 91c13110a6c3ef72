import { extname, posix } from "node:path";
import { textOf } from "../../documents/text-of.ts";
import type { Device } from "../device.ts";
import { indexed } from "../endpoints/file-index.ts";
import { hasWords, wordsIn } from "../files/contents.ts";
import type { FileEntry } from "../files/entry.ts";
import type { Step } from "../scenario/steps.ts";
import { filesFound, looked, type Skill } from "./parts.ts";
import { type Question, say, shareOf } from "./question.ts";

const OFFICE = new Set([".pdf", ".docx", ".pptx", ".xlsx"]);
/** Longer ones take too long to read for a question. */
const LARGEST_OFFICE = 250_000;
const MOST_SHOWN = 5;

type Found = { entry: FileEntry; score: number; share: number; line: string };

/** The rows of a table, each with the names of its columns. */
function withHeads(table: string): string {
  const [heads = [], ...rows] = table
    .trim()
    .split("\n")
    .map((row) => row.split(","));
  return rows.map((row) => row.map((cell, at) => (at ? `${heads[at] ?? ""}: ${cell}` : cell)).join(", ")).join("\n");
}

async function readText({ files }: Device, entry: FileEntry): Promise<string> {
  const real = files.realPath(entry.path);
  const kind = extname(entry.filename).toLowerCase();
  if (kind === ".csv") return withHeads((await wordsIn(files, entry)).text);
  if (kind === ".html" || kind === ".svg")
    return (await wordsIn(files, entry)).text.replace(/<(script|style)\b.*?<\/\1>/gs, "").replace(/<[^>]*>/g, "\n");
  if (!OFFICE.has(kind)) return (await wordsIn(files, entry)).text;
  if (real === undefined || entry.size > LARGEST_OFFICE) return "";
  const made = await textOf(real).catch(() => "unsupported" as const);
  return made === "unsupported" ? "" : made.text;
}

/** More than that isn't read in one look. */
const SHORT = 420;

/** A short text as a whole, or the line that says most about it; a heading only names it. */
function lineOf(text: string, words: readonly string[]): string {
  const whole = text
    .replace(/^#+ .*$/gm, "")
    .replace(/\n{2,}/g, "\n")
    .trim();
  if (whole.length <= SHORT && !/^[<{]|^\s*$/.test(whole)) return whole.replaceAll("\n", "\n> ");
  const lines = text
    .split("\n")
    .map((line) => line.replace(/^[-*>\s]+/, "").trim())
    .filter((line) => line && !/^(?:#|<|\||---|```|\{)/.test(line));
  const best = lines.map((line) => ({ line, share: shareOf(words, line) })).toSorted((a, b) => b.share - a.share)[0];
  return (best?.line ?? "").slice(0, 300);
}

/** Files of people and agents, by their names and by what stands in them; the best first. */
export async function searchFiles(device: Device, words: readonly string[]): Promise<Found[]> {
  if (!words.length) return [];
  const all = (await indexed(device, {})).filter(
    (entry) =>
      !device.files.drawn?.find(entry.path) &&
      !entry.path.startsWith("/data/context/") &&
      (hasWords(entry) || OFFICE.has(extname(entry.filename).toLowerCase()) || shareOf(words, entry.filename) > 0),
  );
  const found = await Promise.all(
    all.map(async (entry): Promise<Found> => {
      const text = await readText(device, entry);
      const named = shareOf(words, entry.path);
      const share = shareOf(words, `${entry.path}\n${text}`);
      const line = lineOf(text, words);
      return { entry, line, share, score: share + named / 2 + shareOf(words, line) / 4 };
    }),
  );
  // All of two words, and most of more.
  const least = words.length <= 2 ? 1 : 0.66;
  return found
    .filter(({ share }) => share >= least)
    .toSorted((a, b) => b.score - a.score || b.entry.mtime - a.entry.mtime);
}

const placeOf = ({ path }: FileEntry) =>
  posix
    .dirname(path)
    .replace(/^\/data\/user\/?/, "")
    .replace(/^\/data\/agents\/.*/, "");

/** Files whose names have two of the words, where nothing says it all. */
const nearest = (device: Device, words: readonly string[]): Promise<FileEntry[]> =>
  indexed(device, {}).then((all) =>
    all
      .filter(({ path, filename }) => !device.files.drawn?.find(path) && shareOf(words, filename) * words.length >= 2)
      .slice(-MOST_SHOWN),
  );

const ABOUT =
  /\b(?:files?|documents?|papers?|folders?|letters?|notes?|pdfs?|where (?:is|are|did))\b|文件|文档|资料|在哪|信件|笔记/;

/** Looks for what is asked in the names and words of all files. */
export const fileSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { device, words, asked } = question;
  const found = await searchFiles(device, words);
  const [first] = found;
  const isAsked = ABOUT.test(asked);
  const look = (result: string) => looked("search_files", { query: words.join(" ") }, result);
  if (!first) {
    const near = await nearest(device, words);
    if (near.length)
      return [
        look(say(question, "nothing sure", "不确定")),
        filesFound(near),
        {
          say: say(
            question,
            `I’m not sure, but this may be about it: **${near[0]!.filename}**.`,
            `我不确定，可能和 **${near[0]!.filename}** 有关。`,
          ),
        },
      ];
    if (!isAsked || !words.length) return undefined;
    return [
      look(say(question, "nothing found", "没有找到")),
      {
        say: say(
          question,
          `I found nothing about ${words.join(" ")}, neither in the names of your files nor in what stands in them.`,
          `没有找到和“${words.join(" ")}”有关的文件，文件名和内容里都没有。`,
        ),
      },
    ];
  }
  const { entry, line } = first;
  const place = placeOf(entry);
  const count = found.length;
  const where = place && say(question, ` in ${place}`, `（${place}）`);
  const says = line
    ? say(
        question,
        `**${entry.filename}**${where} says:\n\n> ${line}`,
        `**${entry.filename}**${where}里写着：\n\n> ${line}`,
      )
    : say(question, `It should be **${entry.filename}**${where}.`, `应该是 **${entry.filename}**${where}。`);
  const more =
    count > 1
      ? say(
          question,
          `\n\n${count - 1} more ${count === 2 ? "file fits" : "files fit"}.`,
          `\n\n另外还有 ${count - 1} 个文件符合。`,
        )
      : "";
  return [
    look(say(question, `${count} file${count === 1 ? "" : "s"}`, `${count} 个文件`)),
    filesFound(found.slice(0, MOST_SHOWN).map((one) => one.entry)),
    { say: says + more },
  ];
};
