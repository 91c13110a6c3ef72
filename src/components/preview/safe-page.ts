/** What a page may use: all that it brings itself, and nothing from anywhere else. */
const INSIDE = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline' data:",
  "img-src data: blob:",
  "media-src data: blob:",
  "font-src data:",
  "form-action 'none'",
  "base-uri 'none'",
].join("; ");

/** Text as it stands in an attribute of a page. */
export const quoted = (html: string) => html.replaceAll("&", "&amp;").replaceAll('"', "&quot;");

/**
 * A page written by somebody else, ready for the `srcdoc` of a frame whose sandbox allows scripts at most. It stands in a
 * second frame: the rules of the first hold for it, too, and keep it from going to another address, which could carry
 * away what it shows.
 */
export const safePage = (html: string, runs = true): string =>
  `<!doctype html><meta http-equiv="Content-Security-Policy" content="${INSIDE}"><style>html,body{height:100%;margin:0}iframe{width:100%;height:100%;border:0;display:block}</style><iframe sandbox="${runs ? "allow-scripts" : ""}" srcdoc="${quoted(html)}"></iframe>`;
