/** The newest line of a thought, without the marks of its formatting. Lines are named by where they begin. */
export function thinkingSnippet(text: string): { key: string; text: string } {
  const written = text.trimEnd();
  const start = written.lastIndexOf("\n") + 1;
  const line = written.slice(start).replace(/^[\s>#*-]+/, "");
  return { key: String(start), text: line.replaceAll(/[*`]/g, "") };
}

/** A thought as plain words. Models set its headings in bold; what could be arithmetic stays. */
export const readableThought = (text: string): string =>
  text.replace(/(?<![\w)*])\*{2,3}(?=[^\s*])|(?<=[^\s*])\*{2,3}(?![\w(*])|\*{1,2}$/g, "");
