/** The beginning of a text, never with half a character at its end. */
export function cut(text: string, most: number): string {
  if (text.length <= most) return text;
  const isSplit = /[\uD800-\uDBFF]/.test(text.charAt(most - 1));
  return text.slice(0, isSplit ? most - 1 : most);
}

/** The end of a text, never with half a character at its beginning. */
export const endOf = (text: string, most: number): string =>
  text.length <= most ? text : text.slice(text.length - most).replace(/^[\uDC00-\uDFFF]/, "");
