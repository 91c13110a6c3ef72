/** Titles also count what is new and mark what isn't saved; the document stays the same. */
export const documentIn = (title: string): string =>
  title.replace(/^[\s*•●]+|\(\d+\+?\)|(?<![\s*•●])[\s*•●]+$/g, "").trim();
