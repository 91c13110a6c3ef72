import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { extname, posix } from "node:path";
import { textOf } from "../../documents/text-of.ts";
import type { Device } from "../device.ts";
import { indexed } from "../endpoints/file-index.ts";
import { hasWords, wordsIn } from "../files/contents.ts";
import type { FileEntry } from "../files/entry.ts";
import type { Step } from "../scenario/steps.ts";
import { filesFound, looked, type Skill } from "./parts.ts";
import { momentOf, numberOf, type Question, say, shareOf, tellsWhen } from "./question.ts";

const OFFICE = new Set([".pdf", ".docx", ".pptx", ".xlsx"]);
/** Longer ones take too long to read for a question. */
export const LARGEST_OFFICE = 250_000;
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

/** Questions whose answer has a number or a date in it. */
const NUMBER =
  /\bwhen\b|\bhow (?:much|many|old|long|far|often|high|warm)\b|\b(?:costs?|prices?|number|phone|date|birthday|expires?|temperature)\b|多少|多久|几[个次点号岁]|什么时候|哪天|到期|电话|号码|生日/;

/** More than that isn't read in one look. */
const SHORT = 420;

/** A short text as a whole, or the line that says most about it; a heading only names it. */
function lineOf(text: string, { words, asked }: Pick<Question, "words" | "asked">): string {
  const whole = text
    .replace(/^#+ .*$/gm, "")
    .replace(/\n{2,}/g, "\n")
    .trim();
  if (whole.length <= SHORT && !/^[<{]|^\s*$/.test(whole)) return whole.replaceAll("\n", "\n> ");
  const lines = text
    .split("\n")
    .map((line) => line.replace(/^[-*>\s]+/, "").trim())
    .filter((line) => line && !/^(?:#|<|\||---|```|\{)/.test(line));
  const wantsNumber = NUMBER.test(asked);
  const worth = (line: string) => shareOf(words, line) + (wantsNumber && /\d/.test(line) ? 0.3 : 0);
  const best = lines.map((line) => ({ line, share: worth(line) })).toSorted((a, b) => b.share - a.share)[0];
  return (best?.line ?? "").slice(0, 300);
}

/** Files of people and agents, by their names and by what stands in them; the best first. */
async function searchFiles({ device, words, asked }: Pick<Question, "device" | "words" | "asked">): Promise<Found[]> {
  // One sign stands in anything.
  if (words.join("").length < 2) return [];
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
      const line = lineOf(text, { words, asked });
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
  /\b(?:files?|documents?|papers?|folders?|letters?|notes?|manuals?|contracts?|invoices?|receipts?|pdfs?|where (?:is|are|did))\b|文件|文档|资料|在哪|信件|笔记/;

const KINDS: readonly (readonly [about: RegExp, ending: RegExp, english: string, chinese: string])[] = [
  [/\bpdfs?\b/, /\.pdf$/i, "PDFs", "个 PDF 文件"],
  [/\bspreadsheets?\b|\btables\b|表格/, /\.(?:xlsx|csv)$/i, "spreadsheets", "个表格"],
  [/\bvideos?\b|\bfilms?\b|视频/, /\.(?:mp4|mov|webm)$/i, "videos", "段视频"],
  [/\bpresentations?\b|\bslides\b|演示文稿|幻灯片/, /\.pptx$/i, "presentations", "个演示文稿"],
];
const ALL_OF = /^(?:do (?:i|we) have|are there|how many|which|what|list|show)\b|有(?:没有|哪些|多少)|列出/;
const CHANGED =
  /\bfiles?\b.*\b(?:chang|new|latest|recent|edit|add)|\b(?:newest|latest|recent|last) (?:files?|documents?)\b|最近.*文件|最新.*文件/;
export const LARGEST =
  /\b(?:biggest|largest)\b|\btakes? (?:up )?(?:the )?most (?:space|room)\b|最大的|(?:文件|东西)最大|占.{0,4}最多/;
const TWICE = /\bduplicates?\b|\bexists? twice\b|重复/;

/** Files that are the same, byte for byte. */
async function sameFiles({ files }: Device, all: readonly FileEntry[]): Promise<FileEntry[][]> {
  const bySize = Map.groupBy(
    all.filter(({ size }) => size > 0),
    ({ size }) => size,
  );
  const read = async (entry: FileEntry) => {
    const real = files.realPath(entry.path);
    const bytes = real === undefined ? undefined : await readFile(real).catch(() => undefined);
    return { entry, hash: bytes ? createHash("sha256").update(bytes).digest("hex") : entry.path };
  };
  const alike = await Promise.all(
    [...bySize.values()]
      .filter(({ length }) => length > 1)
      .flat()
      .map(read),
  );
  return [...Map.groupBy(alike, ({ hash }) => hash).values()]
    .filter(({ length }) => length > 1)
    .map((group) => group.map(({ entry }) => entry));
}

const IN_FOLDER = /\b(?:in|inside) (?:the |my |our )?([^?]+?) folder\b|^(?:“|")?(.+?)(?:”|")?文件夹里?有什么/;

/** What lies in a folder that is named. */
export const folderSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { device, asked } = question;
  const [, english, chinese] = IN_FOLDER.exec(asked) ?? [];
  const name = english ?? chinese;
  if (!name) return undefined;
  const parts = (path: string) => posix.dirname(path).toLowerCase().split("/");
  const inside = (await indexed(device, {})).filter(({ path }) => parts(path).includes(name));
  if (!inside.length) return undefined;
  const count = numberOf(question, inside.length);
  const latest = inside.toSorted((a, b) => b.mtime - a.mtime).slice(0, MOST_SHOWN);
  return [
    looked("list_folder", { name }, say(question, `${count} files`, `${count} 个文件`)),
    filesFound(latest),
    {
      say: say(
        question,
        `There are ${count} files in it. These are the latest.`,
        `里面有 ${count} 个文件，以上是最近的。`,
      ),
    },
  ];
};

/** Files by what they are instead of what they are about. */
export const fileListSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { device, asked, words } = question;
  const isLargest = LARGEST.test(asked);
  const kind = isLargest || ALL_OF.test(asked) ? KINDS.find(([about]) => about.test(asked)) : undefined;
  const isChanged = CHANGED.test(asked);
  const isTwice = TWICE.test(asked);
  if (!isTwice && !isLargest && !isChanged && !(kind && words.length <= 1)) return undefined;
  const all = (await indexed(device, {})).filter(
    ({ path }) => (kind || !device.files.drawn?.find(path)) && !path.startsWith("/data/context/"),
  );
  if (isTwice) {
    const same = await sameFiles(device, all);
    const count = say(question, `${same.length} found`, `找到 ${same.length} 组`);
    const none = say(question, "No two of your files are the same.", "没有两个完全相同的文件。");
    const some = say(question, "You have more than one copy of these files:", "这些文件有不止一份：");
    const names = same.slice(0, MOST_SHOWN).map(([one]) => `- **${one?.filename}**`);
    return [looked("compare_files", {}, count), { say: names.length ? `${some}\n\n${names.join("\n")}` : none }];
  }
  const fitting = all
    .filter(({ filename }) => !kind || kind[1].test(filename))
    .toSorted((a, b) => (isLargest ? b.size - a.size : b.mtime - a.mtime));
  const [first] = fitting;
  if (!first) return undefined;
  const look = looked("list_files", {}, say(question, `${fitting.length} files`, `${fitting.length} 个文件`));
  const size =
    first.size < 1e6 ? `${numberOf(question, first.size / 1e3)} KB` : `${numberOf(question, first.size / 1e6)} MB`;
  const told = isLargest
    ? say(
        question,
        `The largest one is **${first.filename}**, with ${size}.`,
        `最大的是 **${first.filename}**，${size}。`,
      )
    : isChanged
      ? say(
          question,
          `The latest one is **${first.filename}**, ${momentOf(question, first.mtime * 1000)}.`,
          `最近的是 **${first.filename}**，${momentOf(question, first.mtime * 1000)}。`,
        )
      : say(question, `There are ${fitting.length} ${kind?.[2]}.`, `一共有 ${fitting.length} ${kind?.[3]}。`);
  return [look, filesFound(fitting.slice(0, MOST_SHOWN)), { say: told }];
};

const SESSION = /\.jsonl(?:\.zst)?$/i;

/** What stands in the files that were given along, if so much of the question does. */
async function readAttached(question: Question, least: number): Promise<Step[] | undefined> {
  const { device, attached, words } = question;
  for (const path of attached) {
    const entry = await device.files.entry(path);
    const text = entry ? await readText(device, entry) : "";
    const line = text && shareOf(words, text) >= least ? lineOf(text, question) : "";
    if (!entry || !line) continue;
    const name = SESSION.test(entry.filename) ? say(question, "The session", "这次会话") : `**${entry.filename}**`;
    return [
      looked("read_file", { path: entry.path }, say(question, `${numberOf(question, text.length)} characters`, "已读")),
      { say: say(question, `${name} says:\n\n> ${line}`, `${name}里写着：\n\n> ${line}`) },
    ];
  }
  return undefined;
}

/** Who gives a file along mostly asks about that one. */
export const attachedSkill: Skill = (question) => readAttached(question, 0.66);
/** What nothing else knows may be about it in other words. */
export const mentionedSkill: Skill = (question) => readAttached(question, 0);

/** Looks for what is asked in the names and words of all files. */
export const fileSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { device, words, asked } = question;
  const found = (await searchFiles(question)).filter(({ entry, line }) => {
    // A drawing that only says its own name answers nothing.
    const isEcho = line.toLowerCase() === posix.parse(entry.filename).name.toLowerCase();
    const isTimeless = !tellsWhen(question, line) && shareOf(words, entry.path) === 0;
    return ABOUT.test(asked) || !(isEcho || isTimeless);
  });
  const [first] = found;
  const look = (result: string) => looked("search_files", { query: words.join(" ") }, result);
  if (!first) {
    // A name says no figure.
    const near = NUMBER.test(asked) ? [] : await nearest(device, words);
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
    return undefined;
  }
  const { entry, line } = first;
  const place = placeOf(entry);
  const count = found.length;
  const where = place && say(question, ` in ${place}`, `（${place}）`);
  const says =
    line && NUMBER.test(asked) && !/[\d一二三四五六七八九十]/.test(line)
      ? say(
          question,
          `I’m not sure, but **${entry.filename}**${where} may have the answer.`,
          `我不确定，可能在 **${entry.filename}**${where}里。`,
        )
      : line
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

/** Says so when somebody looks for a file that isn't there. */
export const noFileSkill: Skill = (question: Question): Step[] | undefined => {
  const { asked, words } = question;
  if (!ABOUT.test(asked) || !words.length) return undefined;
  return [
    looked("search_files", { query: words.join(" ") }, say(question, "nothing found", "没有找到")),
    {
      say: say(
        question,
        `I found nothing about ${words.join(" ")}, neither in the names of your files nor in their contents.`,
        `没有找到和“${words.join(" ")}”有关的文件，文件名和内容里都没有。`,
      ),
    },
  ];
};
