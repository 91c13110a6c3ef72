import type { ChatSession } from "../chat/state.ts";
import type { Device } from "../device.ts";
import { timezoneOf } from "../timezone.ts";

/** What somebody wants to know or have, as far as that can be told without a language model. */
export type Question = {
  text: string;
  /** The same in small letters. */
  asked: string;
  isChinese: boolean;
  /** What it is about: the words that aren't in every question. */
  words: readonly string[];
  /** The files that were given along with it. */
  attached: readonly string[];
  device: Device;
  /** None for a task that an agent does by itself. */
  session?: ChatSession;
  agentId: string;
  now: number;
};

const SMALL = new Set(
  (
    "a an the this that these those there here it its is are was were be been being am do does did done have has had " +
    "i me my mine we us our ours you your yours he him his she her hers they them their who whom whose what when where " +
    "which why how much many long often and or but not no nor so if then than as at by for from in into of off on onto " +
    "out over to up with without about around again all any some every each both more most other another own same such " +
    "only just also too very can could may might must shall should will would please thanks thank hello hi hey ok okay " +
    "find show tell give get look search list see know need want like let make made say said read open check explain " +
    "last latest newest recent recently next new old now today yesterday tomorrow ever still already yet one ones thing " +
    "things something anything everything file files document documents folder folders paper papers stand stands written " +
    "day days week weeks month months year years add added come go went gone happen happened get got ask use compare summarize summary summarise two three four five s t re ve ll d m don doesn didn isn aren wasn take takes taking there's what's where's who's i'm let's stored saved kept keep put lies lie"
  ).split(" "),
);

/** Words of Chinese that stand in every question, the longest first. */
const SMALL_CHINESE = new RegExp(
  (
    "最近一次 上一次 什么时候 什么地方 是什么 有没有 有哪些 有什么 有多少 在哪里 在哪儿 怎么样 为什么 是不是 能不能 可不可以 " +
    "那次 那场 那个会 这次 这场 告诉我 帮我找 请帮我 我想知道 麻烦你 找一下 查一下 看一下 看一看 我们家 请问 帮我 帮忙 麻烦 给我 我想 我要 我们 你们 他们 咱们 " +
    "我的 你的 家里 一下 哪些 哪个 哪里 哪天 在哪 什么 多少 几个 怎么 可以 能否 上次 最近 最新 找到 找出 查找 查看 搜索 看看 显示 " +
    "打开 列出 总结 介绍 所有 全部 一个 这个 那个 文件 文档 资料 内容 关于 里面 时候 写着 写了 说了 讲了 现在 还有 东西 " +
    "这台设备 怎么做 怎么了 有吗 几张 多久 哪天 我 你 您 的 了 吗 呢 吧 啊 和 在 是 说 谁"
  )
    .split(" ")
    .toSorted((a, b) => b.length - a.length)
    .join("|"),
  "g",
);

const HAN = /\p{Script=Han}/u;
const OTHER_EAST_ASIAN = /[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

/** A word without the endings that don't change what it means; the rest is the beginning of its other forms. */
function stem(word: string): string {
  if (word.length > 5 && /(?:ing|ed)$/.test(word)) return word.replace(/(?:ing|ed)$/, "");
  if (word.length < 4 || /(?:ss|us|is|news)$/.test(word)) return word;
  return word
    .replace(/ies$/, "y")
    .replace(/(?<=ch|sh|x|ss)es$/, "")
    .replace(/s$/, "");
}

export function wordsOf(text: string): string[] {
  const small = text.toLowerCase();
  const latin = (small.match(/[\p{Script=Latin}\p{N}][\p{Script=Latin}\p{N}'’-]*/gu) ?? [])
    .map((word) => word.replace(/['’]s?$/, ""))
    .filter((word) => !SMALL.has(word) && (word.length > 1 || /\d/.test(word)))
    .map(stem);
  const chinese = small
    .split(/[^\p{Script=Han}]+/u)
    .flatMap((part) => part.replace(/^(?:请|找|查|看|去)/, "").split(SMALL_CHINESE))
    .map((part) => part.replace(/^(?:去|有|要|想|把|给)(?=..)|(?<=..)(?:有|要|去)$/g, ""))
    .filter((part) => part.length > 1 || /[猫狗湖海雪花鱼船车书电]/.test(part));
  return [...new Set([...latin, ...chinese])];
}

export const isChineseText = (text: string): boolean => HAN.test(text) && !OTHER_EAST_ASIAN.test(text);

/** A word as it stands in the question. */
export const asWritten = ({ text }: Pick<Question, "text">, word: string): string =>
  (HAN.test(word) ? word : undefined) ??
  text.match(/[\p{L}\p{N}'’-]+/gu)?.find((one) => one.toLowerCase().startsWith(word)) ??
  word;

/** Whether a text has the word, also as the beginning of a longer one; half of a long Chinese one is enough. */
export function hasWord(text: string, word: string): boolean {
  if (HAN.test(word)) {
    if (text.includes(word)) return true;
    const pairs = Array.from({ length: Math.max(0, word.length - 1) }, (_, at) => word.slice(at, at + 2));
    return pairs.length > 1 && pairs.filter((pair) => text.includes(pair)).length * 2 >= pairs.length;
  }
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1))
    if (!/[\p{Script=Latin}\p{N}]/u.test(text[at - 1] ?? "")) return true;
  return false;
}

/** Whether a question names something, in whatever language that has its name. */
export const isNamed = ({ asked, words }: Pick<Question, "asked" | "words">, name: string): boolean => {
  const small = name.toLowerCase();
  return small !== "" && ((HAN.test(small) && asked.includes(small)) || words.some((word) => hasWord(small, word)));
};

/** Whoever asks about the trash finds what is written about the bins. */
const ALIKE = [
  ["bin", "trash", "garbage", "rubbish"],
  ["power", "electricity", "electric"],
  ["vacation", "holiday"],
  ["car", "vehicle"],
  ["repair", "fix", "mend"],
  ["spend", "spent", "cost"],
  ["几口人", "住在这里"],
];
const alike = new Map(ALIKE.flatMap((words) => words.map((word) => [word, words] as const)));

/** Which part of the words stands in a text. */
export function shareOf(words: readonly string[], text: string): number {
  const small = text.toLowerCase();
  const isThere = (word: string) => (alike.get(word) ?? [word]).some((one) => hasWord(small, one));
  return words.length ? words.filter(isThere).length / words.length : 0;
}

/** Whoever asks when gets no answer without a time in it. */
const WHEN = /\bwhen\b|\bwhat time\b|什么时候|几点|哪天/;
const TIME =
  /\d{4}|\d[:.]\d\d|\d ?(?:am|pm|th|st|nd|rd)\b|\b(?:mon|tues|wednes|thurs|fri|satur|sun)day|\b(?:morning|noon|evening|night|week|month|year|day)s?\b|\b(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\b|[月日周点年天]|星期/i;
export const tellsWhen = ({ asked }: Pick<Question, "asked">, text: string): boolean =>
  !WHEN.test(asked) || TIME.test(text);

/** One of two texts, in the language of the question. */
export const say = ({ isChinese }: Pick<Question, "isChinese">, english: string, chinese: string): string =>
  isChinese ? chinese : english;

export const localeOf = ({ isChinese }: Pick<Question, "isChinese">): string => (isChinese ? "zh-CN" : "en-GB");

/** A moment as people say it, by the clock of the device. */
export function momentOf(question: Question, at: number | string, isDay = false): string {
  const time = new Date(at);
  const year = new Date(question.now).getFullYear() === time.getFullYear() ? {} : { year: "numeric" as const };
  return new Intl.DateTimeFormat(localeOf(question), {
    timeZone: timezoneOf(question.device),
    weekday: "short",
    day: "numeric",
    month: "long",
    ...year,
    ...(!isDay && { hour: "2-digit", minute: "2-digit", hourCycle: "h23" }),
  }).format(time);
}

export const numberOf = (question: Question, value: number): string =>
  new Intl.NumberFormat(localeOf(question), { maximumFractionDigits: 2 }).format(value);

/** A list with the last one joined as people do. */
export const listed = (question: Question, items: readonly string[]): string =>
  new Intl.ListFormat(localeOf(question)).format(items);
