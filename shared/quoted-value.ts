/** The position just behind the value that begins at `start`. */
export function quotedValueEnd(value: string, start: number): number {
  const rest = value.slice(start);
  const wrapped = /^\\(["'`])/.exec(rest)?.[1];
  if (wrapped) {
    const close = new RegExp(String.raw`\\${wrapped}(?=\s*(?:$|[,}\]]))`, "g");
    close.lastIndex = 2;
    return close.exec(rest) ? start + close.lastIndex : value.length;
  }
  const quote = /^["'`]/.exec(rest)?.[0];
  if (!quote) return start + rest.search(/[\s,;&}\]]|$/);
  for (let end = value.indexOf(quote, start + 1); end >= 0; end = value.indexOf(quote, end + 1)) {
    let from = end;
    while (from > start && value[from - 1] === "\\") from--;
    if ((end - from) % 2 === 0) return end + 1;
  }
  return value.length;
}
