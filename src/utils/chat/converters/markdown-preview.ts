// Two characters that no text may bring along hold the place of code while the marks around it go.
const OPEN = "\uE000";
const CLOSE = "\uE001";

/** Turns Markdown into one plain line, in this order. Cutting comes after it, so no half mark is left behind. */
const STEPS: [RegExp, string][] = [
  [/!\[([^\][]*)\]\((?:[^()]|\([^()]*\))*\)/g, "$1"],
  [/\[([^\][]*)\]\((?:[^()]|\([^()]*\))*\)/g, "$1"],
  [/<br\s*\/?>/gi, " "],
  [/<\/?(?:sub|sup|kbd)>/gi, ""],
  [/^ {0,3}(?:>[ \t]+)+/gm, ""],
  [/^ {0,3}#{1,6}(?:[ \t]+|$)/gm, ""],
  [/^ {0,3}([-*_])(?:[ \t]*\1){2}.*$/gm, ""],
  [/^[ \t]*(?:[-*+]|\d{1,9}\.)[ \t]+/gm, ""],
  [/\*\*([^*]+)\*\*/g, "$1"],
  [/(?<!\w)__(?!\s)([^_]+)(?<!\s)__(?!\w)/g, "$1"],
  [/(?<![\w*/])\*(?![\s./])([^*]+)(?<!\s)\*(?![\w*])/g, "$1"],
  [/(?<!\w)_(?!\s)([^_]+)(?<!\s)_(?!\w)/g, "$1"],
];

/** What is left of marks when the text was cut in the middle of a pair. */
const DANGLING_STEPS: [RegExp, string][] = [
  [/!?\[([^\][]*)\]\([^()]*$/, "$1"],
  [/`+/g, ""],
  [/(?<=\s)#{2,6}(?=\s)/g, ""],
  [/(?<![\w*/~])(?:\*{1,3}|__|~~)(?=[^\s*./_~])/g, ""],
  [/(?<=[^\s*/_~])(?:\*{1,3}|__|~~)(?![\w*/~])/g, ""],
];

/** With `reach` only so much of the text is looked at, without its blocks of code. */
export function stripMarkdownPreview(markdown: string, { dangling = false, reach = Infinity } = {}): string {
  const code: string[] = [];
  let text = markdown
    .replace(/[\uE000\uE001]/g, "")
    .replace(/```[^]*?```/g, " ")
    .slice(0, reach)
    .replace(/`([^`]+)`/g, (_, span: string) => `${OPEN}${code.push(span) - 1}${CLOSE}`);
  for (const [mark, plain] of dangling ? [...STEPS, ...DANGLING_STEPS] : STEPS) text = text.replace(mark, plain);
  return text
    .replace(/\uE000(\d+)\uE001/g, (_, at: string) => code[Number(at)] ?? "")
    .replace(/\s+/g, " ")
    .trim();
}
