import { mapOutsideCode, protectedRanges } from "./code-ranges.ts";

/**
 * Models write formulas in several ways, and amounts of money that look like one. The parser knows only dollar signs:
 * so the other ways are rewritten, and a dollar sign that opens no formula is kept from it.
 */
type Formula = { start: number; end: number; body: string; display: boolean; dollars: boolean };

const ADDRESS = String.raw`https?:\/\/[!-;=-~]*`;
/** What may open a formula, and the addresses of links, in which the same characters open none. */
const OPENER = new RegExp(String.raw`\\[([]|\$+|(?<!\\)\]\((?:\\.|[^\s\\)])*|${ADDRESS}`, "g");
const DOLLAR = new RegExp(String.raw`\$|${ADDRESS}`, "g");
const MAY_HOLD_MATH = /\$|\\[([]/;

/** Whether the backslash or dollar sign at the offset is itself escaped. */
export function isEscaped(text: string, offset: number): boolean {
  let from = offset;
  while (text[from - 1] === "\\") from--;
  return (offset - from) % 2 === 1;
}

const AMOUNT_AND_MORE = /^\d.*(?:[A-Za-z]{3}|\p{Script=Han}|[ ,(](?:US|CA|AU|NZ|HK|NT|SG)$|[,;:(，、。；：（]$)/su;

/** A pair of single dollar signs counts only when it can't be two amounts or two names of variables. */
function isInlineFormula(before: string | undefined, body: string, after: string | undefined): boolean {
  if (!/^\S/.test(body) || !/\S$/.test(body) || /\d/.test(after ?? "") || /\n\s*\n/.test(body)) return false;
  if (body.includes("\\")) return true;
  // "5$, now 10$", "$10, US$ 12" and "$5 ($x$ each)".
  return !/\d/.test(before ?? "") && !AMOUNT_AND_MORE.test(body);
}

function findClose(text: string, close: string, from: number): number {
  let at = text.indexOf(close, from);
  if (close.startsWith("$")) while (at >= 0 && isEscaped(text, at)) at = text.indexOf(close, at + 1);
  return at;
}

function findFormulas(text: string): Formula[] {
  const formulas: Formula[] = [];
  const opener = new RegExp(OPENER);
  const missing = new Set<string>();
  for (let match = opener.exec(text); match; match = opener.exec(text)) {
    const [mark] = match;
    if (!/^[\\$]/.test(mark)) continue;
    const dollars = mark[0] === "$";
    const escaped = isEscaped(text, match.index);
    if (mark.length > 2 || (dollars && escaped)) continue;
    const close = dollars ? mark : mark === "\\(" ? "\\)" : "\\]";
    // A closing mark that is missing once is missing for all later openers.
    if (missing.has(close)) continue;
    const bodyStart = match.index + mark.length;
    const bodyEnd = findClose(text, close, bodyStart);
    if (bodyEnd < 0) {
      missing.add(close);
      continue;
    }
    const end = bodyEnd + close.length;
    const body = text.slice(bodyStart, bodyEnd);
    if (mark === "$" && (text[end] === "$" || !isInlineFormula(text[match.index - 1], body, text[end]))) continue;
    opener.lastIndex = end;
    if (!escaped) formulas.push({ start: match.index, end, body, display: mark === "\\[" || mark === "$$", dollars });
  }
  return formulas;
}

function protectCurrencySegment(text: string): string {
  if (!text.includes("$")) return text;
  const escapeDollars = (between: string) =>
    between.replace(DOLLAR, (sign, at: number) => (sign !== "$" || isEscaped(between, at) ? sign : `\\${sign}`));
  let result = "";
  let from = 0;
  for (const { start, end, dollars } of findFormulas(text)) {
    if (!dollars) continue;
    result += escapeDollars(text.slice(from, start)) + text.slice(start, end);
    from = end;
  }
  return result + escapeDollars(text.slice(from));
}

export const protectCurrencyDollarAmounts = (source: string): string => mapOutsideCode(source, protectCurrencySegment);

/** The blanks before a display formula that has its lines for itself. */
function standaloneIndent(text: string, { start, end }: Formula): string | undefined {
  let from = start;
  while (text[from - 1] === " " || text[from - 1] === "\t") from--;
  let to = end;
  while (text[to] === " " || text[to] === "\t" || text[to] === "\r") to++;
  const alone = (from === 0 || text[from - 1] === "\n") && (to === text.length || text[to] === "\n");
  return alone ? text.slice(from, start) : undefined;
}

/** What may stand before a formula that still has its lines for itself. */
const LINE_MARKS = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*$/;

/** Over several lines in the middle of a text. The parser would take its closing line for the beginning of another. */
function isTornApart(text: string, { start, end, body }: Formula): boolean {
  if (!body.includes("\n")) return false;
  const before = text.slice(text.lastIndexOf("\n", start - 1) + 1, start);
  return !LINE_MARKS.test(before) || /^[ \t]*[^\s]/.test(text.slice(end, end + 100));
}

const inOneLine = (body: string): string =>
  body
    .split("\n")
    .map((line) => line.replace(/^[ \t>]+/, "").trimEnd())
    .join(" ");

/** Side by side, the dollar signs of two formulas would make one of them. This stands between, and is never drawn. */
const APART = "<!---->";

/** Rewrites backslash pairs, and display formulas that stand alone, to the one form that the parser reads. */
export function normalizeMathText(text: string): string {
  const written: string[] = [];
  let from = 0;
  let ending = "";
  const write = (piece: string) => {
    written.push(piece);
    ending = (ending + piece).slice(-2);
  };
  for (const formula of findFormulas(text)) {
    const { start, end, body, display, dollars } = formula;
    const indent = display ? standaloneIndent(text, formula) : undefined;
    // Two pairs of dollar signs would take all that follows for a formula.
    if (indent === undefined && !body.trim()) continue;
    const isTorn = display && indent === undefined && isTornApart(text, formula);
    if (dollars && !isTorn && (indent === undefined || body.startsWith("\n"))) continue;
    write(text.slice(from, start - (indent?.length ?? 0)));
    from = end;
    if (indent === undefined) {
      const signs = display ? "$$" : "$";
      if (ending.endsWith("$")) write(APART);
      write(signs + (isTorn ? inOneLine(body) : body) + signs);
      if (text[from] === "$") write(APART);
    } else {
      if (ending && ending !== "\n\n") write("\n");
      // As far in as it was, or it would end the list that it stands in.
      const inner = body.replace(/^[ \t]*\n/, "").trimEnd();
      write(`${indent}$$\n${inner.startsWith(indent) ? "" : indent}${inner}\n${indent}$$`);
      if (from < text.length && !text.startsWith("\n\n", from)) write("\n");
    }
  }
  return written.length ? written.join("") + text.slice(from) : text;
}

export const normalizeMathDelimiters = (source: string): string =>
  MAY_HOLD_MATH.test(source) ? mapOutsideCode(protectCurrencyDollarAmounts(source), normalizeMathText) : source;

/** The parser would drop the backslash of an opener that nothing closes. */
export function escapeIncompleteMathText(text: string): string {
  const lastClosing = { "(": text.lastIndexOf("\\)"), "[": text.lastIndexOf("\\]") };
  return text.replace(/\\([([])/g, (opener, kind: "(" | "[", at: number) =>
    isEscaped(text, at) || lastClosing[kind] > at + 1 ? opener : `\\${opener}`,
  );
}

export const escapeIncompleteMathDelimiters = (source: string): string =>
  /\\[([]/.test(source) ? mapOutsideCode(source, escapeIncompleteMathText) : source;

/** Whether a complete formula stands outside of code, which is when the typesetter is worth loading. */
export function hasMathSyntax(source: string): boolean {
  if (!MAY_HOLD_MATH.test(source)) return false;
  let from = 0;
  for (const { start, end } of [...protectedRanges(source), { start: source.length, end: source.length }]) {
    if (start > from && findFormulas(source.slice(from, start)).length > 0) return true;
    from = Math.max(from, end);
  }
  return false;
}

/** Formulas as they were written, for as long as nothing can typeset them. */
export const quoteMath = (source: string): string =>
  mapOutsideCode(source, (text) => {
    let result = "";
    let from = 0;
    for (const { start, end } of findFormulas(text)) {
      result += `${text.slice(from, start)}\`${text.slice(start, end)}\``;
      from = end;
    }
    return result + text.slice(from);
  });
