/** How much of a page the parser gets at once, and how long it may take for all of it. */
const PIECE = 16 * 1024;
const LONGEST_MS = 1000;

/**
 * A page that somebody else has written, to be looked through; nothing in it runs or is fetched. Elements that stay open, one
 * in the other, take the parser a time that grows with the square of their number, and 1 MB of them more than a minute. So it
 * gets the page piece by piece. Undefined for a page that takes too long.
 */
export function parsePage(html: string): Document | undefined {
  const page = document.implementation.createHTMLDocument();
  const begun = performance.now();
  page.open();
  for (let at = 0; at < html.length; at += PIECE) {
    if (performance.now() - begun > LONGEST_MS) return undefined;
    page.write(html.slice(at, at + PIECE));
  }
  page.close();
  return page;
}
