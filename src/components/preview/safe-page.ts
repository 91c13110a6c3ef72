import { desktop } from "#src/utils/desktop.ts";
import { parsePage } from "./parse-page.ts";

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

/** In a plain browser each text that a script makes into a part of its page passes `GUARD`. */
const GUARDED = `${INSIDE}; require-trusted-types-for 'script'; trusted-types default`;

/**
 * Calls from browser to browser pass by all rules that say what a page may reach. In the application the host takes them
 * from every frame. A plain browser has them in each frame anew, so the page loses its own, and makes no further frames.
 */
const GUARD = `<script>(() => {
  const text = (given) => given;
  const createHTML = (html, type, place) => (/srcdoc/i.test(place) ? "" : html.replace(/srcdoc/gi, "data-page"));
  trustedTypes.createPolicy("default", { createHTML, createScript: text, createScriptURL: text });
  for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection", "RTCIceTransport", "XSLTProcessor"])
    delete globalThis[name];
  const write = (...texts) => (document.currentScript ?? document.body?.lastChild)?.insertAdjacentHTML?.("beforebegin", texts.join(""));
  Document.prototype.write = write;
  Document.prototype.writeln = write;
  document.currentScript.remove();
})()</script>`;

const BEGINNING = /^\s*<!doctype[^>]*>/i;
const holdsFrames = (within: ParentNode): boolean =>
  within.querySelector("[srcdoc]") !== null ||
  [...within.querySelectorAll("template")].some(({ content }) => holdsFrames(content));

function bringsFrames(html: string): boolean {
  if (!/srcdoc/i.test(html)) return false;
  const page = parsePage(html);
  return !page || holdsFrames(page);
}

function guarded(html: string): string {
  const [beginning = ""] = BEGINNING.exec(html) ?? [];
  const page = html.slice(beginning.length);
  // Its scripts may know the word, too, and would be damaged for nothing.
  return beginning + GUARD + (bringsFrames(html) ? page.replaceAll(/srcdoc/gi, "data-page") : page);
}

/** Whether anything keeps the scripts of such a page from reaching others. */
export const mayRunPages = (): boolean => desktop() !== undefined || "trustedTypes" in globalThis;

/** Text as it stands in an attribute of a page. */
export const quoted = (html: string) => html.replaceAll("&", "&amp;").replaceAll('"', "&quot;");

/**
 * A page written by somebody else, for a frame whose sandbox allows scripts at most. It stands in a second frame: the rules
 * of the first hold for it, too, and keep it from going to another address, which could carry away what it shows.
 */
export function safePage(html: string, runs = true): string {
  const [rules, page] = runs && !desktop() ? [GUARDED, guarded(html)] : [INSIDE, html];
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${rules}"><style>html,body{height:100%;margin:0}iframe{width:100%;height:100%;border:0;display:block}</style><iframe sandbox="${runs ? "allow-scripts" : ""}" srcdoc="${quoted(page)}"></iframe>`;
}
