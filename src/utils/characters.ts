let rules: Intl.Segmenter | undefined;

/** The characters as people see them. A page takes 20 ms to load their rules, so plain texts should do without. */
export const charactersOf = (text: string): Intl.Segments => (rules ??= new Intl.Segmenter()).segment(text);

/** Whether the text begins with a character that never joins one before it. */
export const beginsAnew = (text: string): boolean => /^[\x20-\x7f\u4e00-\u9fff]/.test(text);

export function firstCharacter(text: string): string {
  const [first = ""] = text;
  const rest = text.slice(first.length);
  return !rest || beginsAnew(rest) ? first : (charactersOf(text).containing(0)?.segment ?? first);
}
