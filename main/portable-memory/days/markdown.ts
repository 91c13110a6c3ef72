import { INPUT_MARKER, TRUNCATION_MARKER } from "./content.ts";
import type { DayRecord, Projection } from "./records.ts";

/** Changes whenever the layout below does, so that days of an older one are written anew. */
export const MARKDOWN_FORMAT_VERSION = 1;

const pad = (value: number, length = 2) => String(value).padStart(length, "0");

const MINUTE = 60_000;
let last = { minute: Number.NaN, text: "" };

/** Local time of day. It is the same for a whole minute in every time zone, and a day has thousands of records. */
function timeLabel(time: number, hasSeconds = false): string {
  const minute = Math.floor(time / MINUTE);
  if (minute !== last.minute) {
    const at = new Date(time);
    last = { minute, text: `${pad(at.getHours())}:${pad(at.getMinutes())}` };
  }
  return hasSeconds ? `${last.text}:${pad(Math.floor((time - minute * MINUTE) / 1000))}` : last.text;
}

const SEPARATOR = " · ";
/** In one line, and without what parts the heading. */
const headingPart = (text: string) => text.replace(/\s+/g, " ").replaceAll(SEPARATOR, " - ").trim();

/** What could pass for the day's own structure: headings, fences, comments, and what takes that away again. */
const STRUCTURE = /^([ \t]*)(#|```|~~~|<!--|\\)/gm;
const escapeBody = (text: string) => text.replace(STRUCTURE, "$1\\$2");
const unescapeLine = (line: string) => line.replace(/^([ \t]*)\\(?=#|```|~~~|<!--|\\)/, "$1");

/** Longer than any in the text, so that it can't end the block. */
function fenceFor(text: string): string {
  const longest = Math.max(2, ...Array.from(text.matchAll(/`{3,}/g), ([run]) => run.length));
  return "`".repeat(longest + 1);
}

const OLDER_THAN_INPUT = "〔上下文早于最后一次输入，末条内容可能缺失〕";
const CUT = "〔内容超长已截断〕";
const QUALITY = "〔质量标记：";
const SOURCES = "源记录：";
const UNKNOWN_APP = "未知应用";
/** What the day says about itself, whatever language its user speaks. Some of it stands within what was noted. */
const isInnerRemark = (line: string) => [OLDER_THAN_INPUT, INPUT_MARKER, TRUNCATION_MARKER].includes(line);
const isRemark = (line: string) =>
  line === CUT || line.startsWith(SOURCES) || line.startsWith(QUALITY) || isInnerRemark(line);

function bodyOf({ content, contentType, precedesInput, journalTruncated, qualityFlags }: DayRecord): string {
  const said = precedesInput ? `${OLDER_THAN_INPUT}\n\n${content}` : content;
  const isCode = contentType === "code" || contentType === "terminal";
  const fence = isCode ? fenceFor(said) : "";
  const parts = [isCode ? `${fence}\n${said}\n${fence}` : escapeBody(said)];
  if (journalTruncated) parts.push(CUT);
  if (qualityFlags.length) parts.push(`${QUALITY}${qualityFlags.map(headingPart).join("、")}〕`);
  return parts.join("\n\n");
}

function headingOf({ ts, app, title, label }: DayRecord): string {
  const name = label ? (title ? `${title}（${label}）` : label) : title;
  return [timeLabel(ts), headingPart(app) || UNKNOWN_APP, headingPart(name)].filter(Boolean).join(SEPARATOR);
}

/** The day as a page for people and their agents. */
export function renderDayMarkdown(
  { records, hiddenShortInputs }: Projection,
  date: string,
  generatedAt: number,
): string {
  const lines = [
    `# ${date} 的每日轨迹`,
    "",
    `共 ${records.length} 条记录。正文包含输入片段、窗口采样或主动记录，按采集顺序排列。`,
    "",
    "阅读须知：",
    "- 键盘批已还原退格/全选替换；输入法未上屏的拼音通常已并入或省略，上屏内容以窗口文本 / OCR 段为准；",
    ...(hiddenShortInputs
      ? [`- 另有 ${hiddenShortInputs} 条超短输入（误触单键等）未展示，完整原始事件仅保留在采集电脑本地 JSONL；`]
      : []),
    "- 〔输入片段；未确认已发送〕不代表已发送；〔上下文早于最后一次输入〕时末条内容可能缺失；",
    "- 窗口文本与 OCR 是屏幕可见内容的采样，可能滞后、截断或有识别误差；不要据此断言用户做了什么决定；",
    "- 连续采样可能折叠相同或逐步补全的正文，不代表只发送过一次；源记录编号可用于查看各次采样。输入片段不代表已发送。",
    "- 微信我 / 对方标签仅来自已验证的可见证据；〔发言人未确认〕的内容不得猜测归属。",
    "",
    `- 生成时间：${new Date(generatedAt).toISOString()}`,
    "",
  ];
  for (const record of records) {
    const { sourceSeqs, startedAt, endedAt } = record;
    const sampled = `${timeLabel(startedAt, true)}–${timeLabel(endedAt, true)}`;
    lines.push(`## ${headingOf(record)}`, "", bodyOf(record), "");
    lines.push(`${SOURCES}${sourceSeqs.join(", ")}；采样时间：${sampled}`, "");
  }
  return `${lines.join("\n").trimEnd()}\n`;
}

export const FOOTER = "<!-- portable-memory-source: ";

export type Section = { time: string; app: string; title: string; firstBodyLine: string };

const HEADING = /^## (\d{2}:\d{2}) · (.*?)(?: · (.*))?$/;
const FENCE = /^\s*(`{3,}|~{3,})/;

/**
 * Walks a day that was rendered above. `fence` is the one that was open where the text begins. Lines of code come as they
 * are, others without what kept them from being structure.
 */
export function* linesOfDay(
  text: string,
  fence = "",
): Generator<{ text: string; isRemark: boolean; section?: Omit<Section, "firstBodyLine"> }> {
  let open = fence;
  for (const line of text.split("\n")) {
    if (line.startsWith(FOOTER)) continue;
    const mark = FENCE.exec(line)?.[1] ?? "";
    if (open) {
      if (mark[0] === open[0] && mark.length >= open.length && line.trim() === mark) open = "";
      else yield { text: line, isRemark: isInnerRemark(line) };
      continue;
    }
    if (mark) {
      open = mark;
      continue;
    }
    const [, time, app = "", title = ""] = HEADING.exec(line) ?? [];
    yield time
      ? { text: line, isRemark: false, section: { time, app: app === UNKNOWN_APP ? "unknown" : app, title } }
      : { text: unescapeLine(line), isRemark: isRemark(line) };
  }
}

export function parseSections(text: string, fence = ""): Section[] {
  const sections: Section[] = [];
  for (const { text: line, isRemark, section } of linesOfDay(text, fence)) {
    const last = sections.at(-1);
    if (section) sections.push({ ...section, firstBodyLine: "" });
    else if (last && !last.firstBodyLine && !isRemark) last.firstBodyLine = line.trim();
  }
  return sections;
}

/**
 * The fence that is open where the end of a day begins. The fences of a block are longer than any in it, and each record
 * ends with a line of its sources: a longest one that stands alone before the first of these closes what began earlier.
 */
export function fenceAtTailStart(tail: string): string {
  const lines = tail.split("\n");
  const sources = lines.findIndex((line) => line.startsWith(SOURCES));
  const marks = lines.slice(0, sources < 0 ? undefined : sources).flatMap((line) => FENCE.exec(line)?.[1] ?? []);
  const last = marks.at(-1) ?? "";
  return marks.slice(0, -1).some((mark) => mark.length >= last.length) ? "" : last;
}
