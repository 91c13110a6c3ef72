import type { Element, ElementContent, Root } from "hast";
import type { Definition, FootnoteDefinition, FootnoteReference, Html, Nodes, Parents, RootContent, Text } from "mdast";
import type { State } from "mdast-util-to-hast";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import remarkRehype from "remark-rehype";
import { type Plugin, type Processor, unified } from "unified";
import { parsePlainLine } from "./plain-line.ts";
import { plainTagsPlugin } from "./plain-tags.ts";
import { ADDRESS_END } from "#src/utils/chat-text/address-ends.ts";
import { mapOutsideFences, type Range } from "#src/utils/chat-text/code-ranges.ts";
import { cjkEmphasisPlugin } from "#src/utils/chat-text/cjk-emphasis.ts";

/**
 * From Markdown to the tree that is drawn. HTML in a reply stays text but for a few tags without attributes, so nothing
 * in it can become an element of its own.
 */
const element = (tagName: string, className: string, children: ElementContent[]): Element => ({
  type: "element",
  tagName,
  properties: className ? { className: [className] } : {},
  children,
});

const handlers = {
  html: (_: State, { value }: Html): ElementContent | undefined => {
    if (/^<br\s*\/?>$/i.test(value)) return element("br", "", []);
    return value.startsWith("<!--") || value === ADDRESS_END ? undefined : { type: "text", value };
  },
  // An address in a list of sources is there to be read. One that stands alone only tells where links lead.
  definition: (
    _: State,
    { label, identifier, url, title }: Definition,
    parent?: Parents,
  ): ElementContent | undefined => {
    if (!parent || parent.type === "root") return undefined;
    const link: Element = { ...element("a", "", [{ type: "text", value: url }]), properties: { href: url } };
    const name: Text = { type: "text", value: `[${label ?? identifier}]: ` };
    return element("p", "", [name, link, ...(title ? [{ type: "text" as const, value: ` ${title}` }] : [])]);
  },
  // Notes stay where they were written: a list of all of them would have to wait for the end of the reply.
  footnoteReference: (_: State, { label, identifier }: FootnoteReference): ElementContent =>
    element("sup", "", [{ type: "text", value: label ?? identifier }]),
  footnoteDefinition: (state: State, node: FootnoteDefinition): ElementContent => {
    const mark = element("sup", "", [{ type: "text", value: node.label ?? node.identifier }]);
    return element("div", "footnote", [mark, element("div", "", state.all(node))]);
  },
};

/** Agents mean a line break where they write one; files are only wrapped at some width. */
const withLineBreaks = {
  text: (_: State, { value }: Text): ElementContent[] =>
    value.split("\n").flatMap((line, at) => {
      const words = { type: "text" as const, value: line };
      return at ? [element("br", "", []), words] : [words];
    }),
};

function without(this: Processor, names: string[]): void {
  const data = this.data() as { micromarkExtensions?: unknown[] };
  (data.micromarkExtensions ??= []).push({ disable: { null: names } });
}

/** What only begins a line. A table cell has none of it. */
const BLOCKS = "blockQuote codeFenced codeIndented headingAtx list mathFlow setextUnderline table thematicBreak";
/** Definitions stay on, for those that a cell is given. What it says itself is none. */
const OWN_DEFINITION = /^([ \t]*)(?=\[[^\]\n]+\]:)/gm;

export type Syntax = {
  isInline?: boolean | undefined;
  keepsLineBreaks?: boolean | undefined;
  math?: Plugin | undefined;
};

function createParser({ isInline, keepsLineBreaks, math }: Syntax) {
  const parser = unified()
    .use(remarkParse)
    // "~5 to ~10" isn't struck out.
    .use(remarkGfm, { singleTilde: false })
    .use(without, `htmlFlow ${isInline ? BLOCKS : ""}`.split(" "));
  if (math) parser.use(math);
  return parser
    .use(cjkEmphasisPlugin)
    .use(plainTagsPlugin)
    .use(remarkRehype, { handlers: keepsLineBreaks ? { ...handlers, ...withLineBreaks } : handlers })
    .freeze();
}

const parsers = new Map<string, ReturnType<typeof createParser>>();

function parserFor(syntax: Syntax) {
  const key = [syntax.isInline, syntax.keepsLineBreaks, syntax.math !== undefined].join(" ");
  const parser = parsers.get(key) ?? createParser(syntax);
  parsers.set(key, parser);
  return parser;
}

const MAX_MARKS = 1000;
const TOO_DEEP =
  /^(?:[ \t]*(?:(?:>|(?:[-+*]|\d{1,9}[.)])[ \t]|\[\^[^\]\n]{1,100}\]:)[ \t]*){32}|[ \t]{100,}(?:[-+*]|\d{1,9}[.)])[ \t])/m;

/** Laying out thousands of characters without a blank takes seconds with some fonts. */
const ENDLESS_WORD = /[!-~]{3000}/;

function countMarks(text: string): number {
  let marks = 0;
  for (const char of text) if ("*_~[]`<$".includes(char)) marks++;
  return marks;
}

const MAX_LAZY_LINES = 1000;
const INSET = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)]|\[\^[^\]]{1,100}\]:)[ \t]))*[ \t]*/;

/**
 * How many lines go on in a list, quote or note without standing as far in. Before each of them the parser looks at all
 * that came before.
 */
function countLazyLines(source: string): number {
  let lazy = 0;
  let open = { inset: 0, quotes: 0 };
  let afterBlank = false;
  for (const line of source.split(/\r\n?|\n/)) {
    const [before] = INSET.exec(line)!;
    const { length } = before;
    const quotes = before.split(">").length - 1;
    const isItem = /[^ \t>]/.test(before);
    const standsOutside = length < open.inset || quotes < open.quotes;
    if (length === line.length) afterBlank = true;
    else {
      if (isItem || quotes > open.quotes || (afterBlank && standsOutside)) {
        open = { inset: isItem || !quotes ? length : before.lastIndexOf(">") + 1, quotes };
      } else if (standsOutside) lazy++;
      afterBlank = false;
    }
  }
  return lazy;
}

/** The parser takes minutes for some thousand nested marks, and the page can't draw them. */
function isReasonable(source: string): boolean {
  if (TOO_DEEP.test(source) || ENDLESS_WORD.test(source) || countLazyLines(source) > MAX_LAZY_LINES) return false;
  if (countMarks(source) <= MAX_MARKS) return true;
  let marks = 0;
  mapOutsideFences(source, (text) => {
    marks += countMarks(text);
    return "";
  });
  return marks <= MAX_MARKS;
}

/** A line far in, at the beginning or behind a blank line. Most of them belong to lists. */
const MAY_BE_INDENTED_CODE = /(?:^|\n[ \t>\r]*\n)[ \t>]*(?: {4}|\t)/;

/** Code that has no fence. Only the parser can tell where it stands. */
export function indentedCodeRanges(source: string, syntax: Syntax): Range[] {
  if (!MAY_BE_INDENTED_CODE.test(source) || !isReasonable(source)) return [];
  const ranges: Range[] = [];
  const find = (node: Nodes): void => {
    const [start, end] = [node.position?.start.offset ?? 0, node.position?.end.offset ?? 0];
    if (node.type === "code" && /[ \t]/.test(source[start] ?? "")) ranges.push({ start, end });
    else if ("children" in node) node.children.forEach(find);
  };
  find(parserFor(syntax).parse(source));
  return ranges;
}

/** The tree of a block, or nothing when it can only be shown as it was written. */
export function parseMarkdown(text: string, syntax: Syntax, definitions = ""): Root | undefined {
  const plain = parsePlainLine(text, syntax.isInline);
  if (plain) return plain;
  if (!isReasonable(text)) return undefined;
  const source = syntax.isInline ? text.replace(OWN_DEFINITION, "$1\\") : text;
  // A note's number is one from the start, long before the note itself arrives.
  const notes = new Set(source.match(/\[\^\d{1,3}\](?!:)/g));
  const context = [...[...notes].map((note) => `${note}: .`), definitions].filter(Boolean).join("\n\n");
  const parser = parserFor(syntax);
  try {
    const tree = parser.parse(context ? `${source}\n\n${context}` : source);
    const isOwn = ({ type, position }: RootContent) => type === "definition" || position!.start.offset! < source.length;
    if (context) tree.children = tree.children.filter(isOwn);
    return parser.runSync(tree);
  } catch (error) {
    console.warn("[markdown] a block can't be parsed and shows as plain text", error);
    return undefined;
  }
}
