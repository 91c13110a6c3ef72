import { OPENING_FENCE } from "#src/utils/chat-text/code-ranges.ts";

/*
 * Cuts a reply where one block can't reach into the next. So each is parsed on its own, and only the last one again
 * while the text grows. Where in doubt it doesn't cut.
 */

export const LIST_ITEM = /^( {0,3})([-*+]|\d{1,9}[.)])( {1,4}(?=\S)|[ \t]|$)/;

/** What a line begins. The first that fits counts. */
const KINDS = {
  fence: OPENING_FENCE,
  heading: /^ {0,3}#{1,6}(?:[ \t]|$)/,
  rule: /^ {0,3}([-*_])(?:[ \t]*\1){2,}[ \t]*$/,
  list: LIST_ITEM,
  quote: /^ {0,3}>/,
  table: /^ {0,3}\|/,
  // Code, and notes, whose further lines stand as far in.
  indented: /^(?: {4}| {0,3}(?:\t|\[\^))/,
  text: /^/,
};
export type BlockKind = keyof typeof KINDS;
const ALL_KINDS = Object.entries(KINDS) as [BlockKind, RegExp][];

const UNDERLINE = /^ {0,3}-+[ \t]*$/;
const MATH = /^ {0,3}(\$\$|\\\[)/;
const MAX_MATH_CHARS = 4000;

type Open = {
  kind: BlockKind;
  /** How far in the lines of the last list item stand. */
  inset: number;
  /** "-", "*", "+", "." or ")": another one begins another list. */
  marker: string;
};

const indentOf = (line: string): number => {
  const blanks = /^[ \t]*/.exec(line)![0];
  return blanks.includes("\t") ? Math.max(4, blanks.length) : blanks.length;
};

function openBlock(line: string): Open {
  const [kind] = ALL_KINDS.find(([, pattern]) => pattern.test(line))!;
  const [mark = "", , marker = "", gap = ""] = (kind === "list" && LIST_ITEM.exec(line)) || [];
  return { kind, marker: marker.at(-1) ?? "", inset: mark.length + (gap || !mark ? 0 : 1) };
}

/** What a block is, told by its first line. */
export const kindOf = (block: string): BlockKind => openBlock(/^.*/.exec(block)![0]).kind;

/** The items of a list, each with everything that belongs to it. */
export function listItems(list: string): string[] {
  const items: string[] = [];
  let inset = 0;
  for (const line of list.split("\n")) {
    const item = !items.length || (line.trim() && indentOf(line) < inset) ? openBlock(line) : undefined;
    if (item?.kind === "list" || !items.length) {
      items.push(line);
      inset = item?.inset ?? 0;
    } else items[items.length - 1] += `\n${line}`;
  }
  return items.map((item) => item.trimEnd());
}

/** Whether the line begins a new block although no blank line stands before it. */
function interrupts(open: Open, next: Open, line: string): boolean {
  if (open.kind === "heading" || open.kind === "rule") return true;
  // Behind indented code a text can begin without a blank line.
  const mayBeText = open.kind === "text" || open.kind === "indented";
  if (next.kind === "rule") return !mayBeText || !UNDERLINE.test(line);
  if (next.kind === "table") return open.kind !== "table";
  // A list that begins in the middle of a sentence would take any line that begins with a number.
  if (next.kind === "list") return !mayBeText || /^ {0,3}(?:1[.)]|[-*+]) +\S/.test(line);
  if (next.kind === "fence" || next.kind === "heading") return true;
  if (next.kind === "quote") return open.kind !== "quote";
  return open.kind === "table" && !line.includes("|");
}

function goesOn(open: Open, line: string, afterBlank: boolean, previous: string): boolean {
  const indent = indentOf(line);
  if (open.kind === "list") {
    if (indent >= open.inset) return true;
    const next = openBlock(line);
    if (next.kind === "list") return next.marker === open.marker;
    return !afterBlank && !interrupts(open, next, line) && !/^\s*(?:`{3,}|~{3,})\s*$/.test(previous);
  }
  if (afterBlank) return open.kind === "indented" && indent >= 4;
  return !interrupts(open, openBlock(line), line);
}

/** The offset behind a block that may hold blank lines: code and formulas. */
function endOfVerbatim(text: string, start: number, line: string): number | undefined {
  const fence = OPENING_FENCE.exec(line)?.[1];
  if (fence) {
    const closing = new RegExp(`^ {0,3}${fence[0]}{${fence.length},}[ \\t]*\\r?$`, "gm");
    closing.lastIndex = start + line.length + 1;
    return closing.exec(text) ? lineEnd(text, closing.lastIndex) : text.length;
  }
  const mark = MATH.exec(line)?.[1];
  if (!mark) return undefined;
  const from = text.indexOf(mark, start) + 2;
  const end = text.indexOf(mark === "$$" ? "$$" : "\\]", from);
  if (end >= 0 && end < from + MAX_MATH_CHARS) return lineEnd(text, end);
  return text.length - from < MAX_MATH_CHARS && end < 0 ? text.length : undefined;
}

function lineEnd(text: string, offset: number): number {
  const feed = text.indexOf("\n", offset);
  return feed < 0 ? text.length : feed + 1;
}

/** What is cut at most. All that follows belongs to the last block, which is one more than there may be. */
export type SplitLimits = { blocks: number; chars: number };
const UNLIMITED: SplitLimits = { blocks: Infinity, chars: Infinity };

/** Where the blocks begin that stand behind `known` others. */
function blockStarts(text: string, limits: SplitLimits, known = 0, from = 0): number[] {
  const starts: number[] = [];
  let open: Open | undefined;
  let afterBlank = false;
  let previous = "";
  const end = Math.min(text.length, limits.chars);
  for (let at = from; at < end && known + starts.length <= limits.blocks;) {
    let next = lineEnd(text, at);
    const line = text.slice(at, next).replace(/\r?\n$/, "");
    if (!line.trim()) afterBlank = true;
    else {
      if (!open || !goesOn(open, line, afterBlank, previous)) {
        starts.push(at);
        open = openBlock(line);
      } else if (open.kind === "list") {
        const item = indentOf(line) < open.inset ? openBlock(line) : undefined;
        if (item?.kind === "list") open = item;
      }
      const verbatimEnd = starts.at(-1) === at ? endOfVerbatim(text, at, line) : undefined;
      afterBlank = verbatimEnd !== undefined;
      if (verbatimEnd !== undefined) {
        next = verbatimEnd;
        open = { kind: "text", inset: 0, marker: "" };
      }
      previous = line;
    }
    at = next;
  }
  return starts;
}

/** A slice would keep the whole text in memory that it was cut from. */
const ownText = (slice: string): string => ` ${slice}`.slice(1);

const blocksAt = (text: string, starts: number[]): string[] =>
  starts.map((start, at) => ownText(text.slice(start, starts[at + 1]).trimEnd()));

export const splitMarkdownBlocks = (text: string, limits = UNLIMITED): string[] =>
  blocksAt(text, blockStarts(text, limits));

/** The same for a text that grows: what is finished isn't looked at again, however long it is. */
export function growingSplit(): typeof splitMarkdownBlocks {
  let known = "";
  let starts: number[] = [];
  let blocks: string[] = [];
  let within = UNLIMITED;
  return (text, limits = UNLIMITED) => {
    if (text === known && limits === within) return blocks;
    // The last cut may still turn out wrong, all earlier ones are final.
    const final = text.startsWith(known) ? Math.max(0, starts.length - 2) : 0;
    const open = blockStarts(text, limits, final, final ? starts[final] : 0);
    starts = [...starts.slice(0, final), ...open];
    blocks = [...blocks.slice(0, final), ...blocksAt(text, open)];
    known = text;
    within = limits;
    return blocks;
  };
}
