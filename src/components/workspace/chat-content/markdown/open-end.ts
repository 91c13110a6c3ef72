import { PLAIN_TAG } from "./plain-tags.ts";

/**
 * The end of a growing text, drawn as it will most likely be once it is complete, so that nothing jumps: open marks
 * are closed, and what may still become something else waits for its next characters.
 */

/** The beginning of a line that may become a list, a heading, a rule, a fence, a table or part of the text. */
const UNDECIDED_LINE = /^\s*(?:[-*_+=#>|~`\\$:[ \t]{1,20}|\d{1,9}[.)]?[ \t]*|(?:`{3,}|~{3,})[^`\n]*)$/;
/** Where a link leads that is used elsewhere. In code it is a line like others. */
const DEFINITION = /^\s*\[(?!\^)[^\]\n]+\]:/;

export function withoutUndecidedLine(text: string): string {
  const start = text.lastIndexOf("\n") + 1;
  const line = text.slice(start);
  if (line.length > 200 || !(UNDECIDED_LINE.test(line) || (DEFINITION.test(line) && !endsInCode(text)))) return text;
  return text.slice(0, Math.max(0, start - 1));
}

/** What begins a block, before its running text. */
const BLOCK_START = /^[ \t]*(?:(?:[-+*]|\d{1,9}[.)]|#{1,6}|>)[ \t]+(?:\[[ xX]\][ \t]+)?)+/;
/** A table in a list or quote whose first line could still be text. */
const HALF_TABLE = /(?:^[ \t]*>|(?<!\|)\n)[ \t>]*\|[^\n]*(?:\n[|:\- \t>]*)?$/;
/** The same where only bars between the words tell it. They are few in other text, so the rest of a short line can wait. */
const HALF_BARE_TABLE = /^([^\n|`]*\S)[ \t]+\|[^\n]{0,40}(?:\n[|:\- \t]*)?$/;
const HALF_CHARACTER =
  /(?:\\?[*_~`]+|\$+|[\\<]|(?<!\S)!|&#?\w{0,10}|[\uD800-\uDBFF]|[?!.,:](?=$)(?<=(?:https?:\/\/|www\.)[^\s<]{1,300}))$/;
/** An address that will become a link. */
const HALF_ADDRESS = /(?<![\w/.@-])(?:h(?:t(?:t(?:ps?(?::\/{0,2})?)?)?)?|w(?:w(?:w\.?)?)?)$/;
/** A path that will become the name of a file. */
const HALF_PATH =
  /(?:^|[\s(（：:，,])(\/\w*|\/(?:data|volume1)\/[^\s`<>|*?"，。；！？（）]*|o(?:ut?)?|outp(?:ut?)?|output\/[^\s`<>|*?"，。；！？（）]*)$/;
const mayNameFile = (code: string) =>
  code.length < 300 && (/^(?:\/|output\/)/.test(code) || "output/".startsWith(code));

/** An address comes first, as a whole: its underscores and stars mark nothing. */
const MARK = /(?:https?:\/\/|www\.)[!-;=-~]*[a-z\d/)=&#%+-]|\\[([]|\\[^]|`+|\*+|_+|~~|!?\[|<(?=[a-z!/?])|\$+/gi;

/** How far the end of a thing may be away. What takes longer is shown as it was typed. */
const REACH: Record<string, number> = { "[": 1000, "![": 1000, "<": 200, $: 60, $$: 600, "\\(": 600, "\\[": 600 };
const CLOSING: Record<string, string> = { "<": ">", $: "$", $$: "$$", "\\(": "\\)", "\\[": "\\]" };

/** Marks don't reach across blocks, so only the text since the last one counts. */
function startOfRun(text: string): number {
  for (let end = text.length; end >= 0;) {
    const start = text.lastIndexOf("\n", end - 1) + 1;
    const line = text.slice(start, end);
    const mark = BLOCK_START.exec(line)?.[0] ?? "";
    if (mark) return start + mark.length;
    if (!line.trim()) return end;
    if (start === 0) break;
    end = start - 1;
  }
  return 0;
}

/** The offset behind a link, or behind the bracket when it begins none. */
function endOfLink(text: string, bracket: number): number | undefined {
  const last = Math.min(text.length, bracket + REACH["["]!);
  let depth = 0;
  let opening = "[";
  for (let at = bracket; at < last; at++) {
    const char = text[at]!;
    if (char === "\\") at++;
    else if (char === opening) depth++;
    else if (char === (opening === "[" ? "]" : ")") && --depth === 0) {
      if (opening === "(") return at + 1;
      if (at + 1 === text.length) return undefined;
      if (text[at + 1] !== "(") return bracket + 1;
      opening = "(";
    }
  }
  return last < text.length ? bracket + 1 : undefined;
}

/** The offset behind what the mark begins, behind the mark when that is nothing; none when its end is missing. */
function endOf(text: string, mark: string, start: number): number | undefined {
  const after = start + mark.length;
  if (mark.endsWith("[") && mark[0] !== "\\") return endOfLink(text, after - 1);
  const closing = CLOSING[mark];
  if (!closing || (mark === "$" && /[\s\d]/.test(text[after] ?? " "))) return after;
  const reach = REACH[mark]!;
  const end = text.slice(after, after + reach).indexOf(closing);
  if (end >= 0) return after + end + closing.length;
  return text.length - after < reach ? undefined : after;
}

const isWord = (char = "") => /[\p{L}\p{N}]/u.test(char);
const isSpace = (char = " ") => /\s/.test(char);

/** Whether the text ends in a fenced block or with its last line. The block may stand in a list or quote. */
function endsInCode(text: string): boolean {
  let open: string | undefined;
  for (const [, fence = ""] of text.matchAll(/^(?:[ \t]|>|[-+*][ \t]|\d{1,9}[.)][ \t])*(`{3,}|~{3,})/gm)) {
    if (!open) open = fence;
    else if (fence.startsWith(open)) open = undefined;
  }
  return open !== undefined || /(?:```|~~~)$/.test(text);
}

/** Closes what is open at the end of a block. */
export function closeOpenMarks(block: string): string {
  if (endsInCode(block)) return block;
  const whole = block.replace(HALF_TABLE, "").replace(HALF_BARE_TABLE, "$1");
  const runStart = startOfRun(whole);
  // However long the run is, only its end can be half.
  const end = Math.max(runStart, whole.length - 400);
  let text = whole.slice(runStart, end) + whole.slice(end).replace(HALF_ADDRESS, "").replace(HALF_CHARACTER, "");
  const path = HALF_PATH.exec(text)?.[1];
  if (path) text = text.slice(0, -path.length);

  const open: { mark: string; start: number }[] = [];
  const marks = new RegExp(MARK);
  for (let match = marks.exec(text); match; match = marks.exec(text)) {
    const [mark] = match;
    const start = match.index;
    const after = start + mark.length;
    if (mark[0] === "`") {
      const closing = new RegExp(`(?<!\`)${mark}(?!\`)`, "g");
      closing.lastIndex = after;
      if (!closing.exec(text)) {
        if (mayNameFile(text.slice(after))) text = text.slice(0, start);
        else open.push({ mark, start });
        break;
      }
      marks.lastIndex = closing.lastIndex;
    } else if (/[*_~]/.test(mark[0]!)) {
      const [prev, next] = [text[start - 1], text[after]];
      if (isWord(prev) && isWord(next) && (mark[0] === "_" || /\d/.test(prev!))) continue;
      const last = open.at(-1);
      // Behind a letter an underscore can only close, as in "x_{max}".
      if (mark[0] === "_" && /[A-Za-z\d]/.test(prev ?? "") && last?.mark !== mark) continue;
      // Of "***Note:** this*" a part is closed earlier.
      if (last?.mark === "***" && mark.length < 3 && !isSpace(prev)) last.mark = "***".slice(mark.length);
      else if (last?.mark === mark && !isSpace(prev)) open.pop();
      else if (next === undefined || !isSpace(next)) open.push({ mark, start });
    } else {
      const end = endOf(text, mark, start);
      if (end === undefined) {
        text = text.slice(0, start);
        break;
      }
      marks.lastIndex = end;
      const tag = text.slice(start, end);
      const [, closing] = PLAIN_TAG.exec(tag) ?? [];
      if (closing === "") open.push({ mark: tag, start });
      else if (closing && open.at(-1)?.mark === tag.replace("/", "")) open.pop();
    }
  }

  text = text.trimEnd();
  for (let last = open.at(-1); last && last.start + last.mark.length >= text.length; last = open.at(-1)) {
    text = text.slice(0, last.start).trimEnd();
    open.pop();
  }
  // A mark without words isn't one yet: a single "-" would make a heading of the line above.
  const before = whole.slice(0, runStart);
  return (
    (text ? before : before.replace(/\n[^\n]*$|\[[ xX]\][ \t]+$/, "")) +
    text +
    open
      .map(({ mark }) => mark.replace("<", "</"))
      .toReversed()
      .join("")
  );
}
