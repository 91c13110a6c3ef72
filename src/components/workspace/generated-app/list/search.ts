/** Every word of the query has to stand somewhere in what a row shows, in capitals or not. */
export function fits(query: string, texts: readonly string[]): boolean {
  const shown = texts.join("\n").toLocaleLowerCase();
  return query
    .toLocaleLowerCase()
    .split(/\s+/)
    .every((word) => shown.includes(word));
}
