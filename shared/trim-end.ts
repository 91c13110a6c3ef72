/**
 * The text without these signs at its end. A pattern such as `/ +$/` begins anew at each blank of a long text, and so takes
 * the square of its length.
 */
export function trimEnd(text: string, signs: string): string {
  let end = text.length;
  while (end > 0 && signs.includes(text[end - 1]!)) end--;
  return text.slice(0, end);
}
