import { type ChunkCursor, HARD_CAP_FACTOR, type OpenConstruct, safeCut, type TextChunk } from "./text-chunks.ts";

/** The first part is small, so that it is there at once. */
export const MARKDOWN_FIRST_CHUNK_CHARS = 24_000;
export const MARKDOWN_CHUNK_CHARS = 64_000;
const MAX_MARKDOWN_LINE_CHARS = 512_000;

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/s;
const MATH = /^ {0,3}\$\$\s*$/;
const RAW_TAG = /^<(script|pre|style|textarea)(?:[\s>]|$)/i;
const BLANK = /^[ \t]*$/;
const QUOTE = /^ {0,3}>/;
const ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?:[ \t]|$)/;

/** The line between the head of a table and its rows. */
function isDelimiters(line: string): boolean {
  if (!/^ {0,3}[|:-][\s|:-]*$/.test(line) || !line.includes("-")) return false;
  const cells = line.split("|").map((cell) => cell.trim());
  return cells.every((cell, at) => /^:?-+:?$/.test(cell) || (cell === "" && (at === 0 || at === cells.length - 1)));
}

const indentOf = (line: string): number => {
  let indent = 0;
  for (const char of line) {
    if (char === " ") indent++;
    else if (char === "\t") indent += 4 - (indent % 4);
    else break;
  }
  return indent;
};

/** The blocks of HTML that run on over empty lines, up to a mark of their own. */
export function htmlBlockOf(line: string): OpenConstruct | undefined {
  const opening = line.trimStart();
  const raw = RAW_TAG.exec(opening)?.[1];
  const end = raw
    ? `</${raw.toLowerCase()}>`
    : opening.startsWith("<!--")
      ? "-->"
      : opening.startsWith("<![CDATA[")
        ? "]]>"
        : opening.startsWith("<?")
          ? "?>"
          : /^<![A-Za-z]/.test(opening)
            ? ">"
            : undefined;
  return end && opening.toLowerCase().indexOf(end, 2) < 0 ? { kind: "html", opening, end } : undefined;
}

export function constructOf(line: string, previous: string): OpenConstruct | undefined {
  const [, run, info = ""] = FENCE.exec(line) ?? [];
  if (run) {
    if (run[0] === "`" && info.includes("`")) return undefined;
    return { kind: "fence", opening: line.trimStart(), mark: run[0] ?? "`", run: run.length };
  }
  if (MATH.test(line)) return { kind: "math" };
  if (line.trimStart().startsWith("<")) return htmlBlockOf(line);
  const isTable = line.includes("|") && isDelimiters(line) && previous.includes("|");
  return isTable ? { kind: "table", header: `${previous}\n${line}` } : undefined;
}

export function closes(open: OpenConstruct, line: string): boolean {
  switch (open.kind) {
    case "fence": {
      const [, run, rest = ""] = FENCE.exec(line) ?? [];
      return run !== undefined && run[0] === open.mark && run.length >= open.run && BLANK.test(rest);
    }
    case "math":
      return MATH.test(line);
    case "html":
      return line.toLowerCase().includes(open.end);
    default:
      return false;
  }
}

function reopening(open: OpenConstruct | undefined): string {
  if (!open) return "";
  const text = { fence: "opening", html: "opening", table: "header" } as const;
  return open.kind === "math" ? "$$\n" : `${(open as Record<string, unknown>)[text[open.kind]] as string}\n`;
}

function closing(open: OpenConstruct): string {
  if (open.kind === "fence") return open.mark.repeat(open.run);
  if (open.kind === "math") return "$$";
  return open.kind === "html" ? open.end : "";
}

/** The next part of a Markdown text, cut between two blocks where it can, else so that both halves read as one. */
export function nextMarkdownChunk(
  source: string,
  cursor: ChunkCursor,
  target = cursor.offset === 0 ? MARKDOWN_FIRST_CHUNK_CHARS : MARKDOWN_CHUNK_CHARS,
  hardCap = target * HARD_CAP_FACTOR,
  maxLine = MAX_MARKDOWN_LINE_CHARS,
): TextChunk {
  const start = cursor.offset;
  const before = reopening(cursor.open);
  const cut = (end: number, open?: OpenConstruct): TextChunk => {
    const text = before + source.slice(start, end);
    const last = open && closing(open);
    return { text: last ? `${text}${text.endsWith("\n") ? "" : "\n"}${last}` : text, cursor: { offset: end, open } };
  };
  if (source.length - start <= target) return cut(source.length);

  let { open } = cursor;
  let [inList, wasBlank, previous] = [false, true, ""];
  for (let at = start; at < source.length;) {
    const end = source.indexOf("\n", at) + 1 || source.length;
    const line = source.slice(at, end).replace(/\n$/, "").replace(/\r$/, "");
    if (end - start > hardCap) {
      if (at > start) return cut(at, open);
      if (end - at > maxLine) return cut(Math.max(start + 1, safeCut(source, start + hardCap)), open);
    }
    if (BLANK.test(line)) {
      if (open?.kind === "table") open = undefined;
      const isBorder = end < source.length && !/[ \t]/.test(source[end] ?? "");
      if (!open && end - start >= target && isBorder) return cut(end);
      wasBlank = true;
    } else {
      if (open) {
        if (closes(open, line)) open = undefined;
      } else if (ITEM.test(line)) inList = true;
      else if (!QUOTE.test(line)) {
        const indent = indentOf(line);
        if (wasBlank && indent === 0) inList = false;
        if (indent === 0 || (indent <= 3 && !inList)) open = constructOf(line, wasBlank ? "" : previous);
      }
      wasBlank = false;
    }
    previous = line;
    at = end;
    if (at - start > hardCap) return cut(at, open);
  }
  return cut(source.length);
}
