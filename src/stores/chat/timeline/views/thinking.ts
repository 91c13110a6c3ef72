/** The newest line of a thought, without the marks of its formatting. Lines are named by where they begin. */
export function thinkingSnippet(text: string): { key: string; text: string } {
  const written = text.trimEnd();
  const start = written.lastIndexOf("\n") + 1;
  const line = written.slice(start).replace(/^[\s>#*-]+/, "");
  return { key: String(start), text: line.replaceAll(/[*`]/g, "") };
}
