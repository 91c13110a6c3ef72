import { trimEnd } from "#shared/trim-end.ts";

/** What an address in a page can stand in. Links and frames lead to other pages; nothing is fetched for them. */
const URL_ATTRS = ["src", "href", "poster", "background", "data", "xlink:href"];
const LINKS = "a,area,base,iframe,frame,embed,object,script,form,audio,video:not([poster]),track,use";
const SKIP_URL_RE = /^(?:[a-z][a-z0-9+.-]*:|\/\/|#)/i;
const CSS_URL = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^"'()\s]+))\s*\)|@import\s+(?:"([^"]*)"|'([^']*)')/gi;

/** Finds a device's file its new address; nothing leaves the old one. */
export type ToUrl = (path: string) => string | undefined;

/** The new address for one in a page of that folder. */
export function resolveAssetViewUrl(raw: string, baseDir: string, toViewUrl: ToUrl): string | undefined {
  const address = raw.trim();
  if (!address || SKIP_URL_RE.test(address)) return undefined;
  const isAbsolute = address.startsWith("/data/");
  const relative = !isAbsolute && address.startsWith("/") ? address.slice(1) : address;
  try {
    // A folder may have signs in its name that mean something in an address.
    const folder = baseDir.split("/").map(encodeURIComponent).join("/");
    return toViewUrl(decodeURIComponent(new URL(relative, `file://${folder}`).pathname));
  } catch {
    return undefined;
  }
}

export const folderOf = (path: string): string => path.slice(0, path.lastIndexOf("/") + 1) || "/";

export const rewriteCssUrls = (css: string, resolve: (raw: string) => string | undefined): string =>
  css.replace(CSS_URL, (whole: string, ...found: (string | undefined)[]) => {
    const raw = found.slice(0, 5).find((text) => text !== undefined) ?? "";
    const address = resolve(raw);
    if (address === undefined) return whole;
    return whole.toLowerCase().startsWith("@import") ? `@import "${address}"` : `url("${address}")`;
  });

/** An address goes on to the next blank, its size to the next comma. */
export function rewriteSrcSet(set: string, resolve: (raw: string) => string | undefined): string {
  let written = "";
  for (let at = 0; at < set.length;) {
    const next = (pattern: RegExp) => {
      pattern.lastIndex = at;
      const found = pattern.exec(set)?.[0] ?? "";
      at += found.length;
      return found;
    };
    written += next(/[\s,]*/y);
    const whole = next(/\S*/y);
    const raw = trimEnd(whole, ",");
    written += (resolve(raw) ?? raw) + whole.slice(raw.length);
    if (raw === whole) written += next(/[^,]*/y);
  }
  return written;
}

/** Gives the page other addresses for the files of the device that it shows. */
export function rewriteAssetUrls(page: Document, htmlPath: string, toViewUrl: ToUrl): void {
  const resolve = (raw: string) => resolveAssetViewUrl(raw, folderOf(htmlPath), toViewUrl);
  for (const name of URL_ATTRS) {
    for (const element of page.querySelectorAll(`[${name.replace(":", "\\:")}]`)) {
      if (element.matches(LINKS) && name !== "poster") continue;
      const address = resolve(element.getAttribute(name) ?? "");
      if (address !== undefined) element.setAttribute(name, address);
    }
  }
  for (const element of page.querySelectorAll("[srcset]"))
    element.setAttribute("srcset", rewriteSrcSet(element.getAttribute("srcset") ?? "", resolve));
  for (const sheet of page.querySelectorAll("style")) sheet.textContent = rewriteCssUrls(sheet.textContent, resolve);
  for (const element of page.querySelectorAll("[style]"))
    element.setAttribute("style", rewriteCssUrls(element.getAttribute("style") ?? "", resolve));
}

export function rewriteHtmlAssetUrls(page: Document, htmlPath: string, toViewUrl: ToUrl): string {
  rewriteAssetUrls(page, htmlPath, toViewUrl);
  return `<!doctype html>\n${page.documentElement.outerHTML}`;
}

/** Data in a page and scripts from elsewhere don't run. */
const RUNS = /^(?:module|(?:text|application)\/(?:x-)?(?:java|ecma)script)?$/i;

/** Whether a page has scripts of its own. */
export function bringsScripts(page: Document): boolean {
  for (const script of page.querySelectorAll("script:not([src])"))
    if (script.textContent.trim() && RUNS.test(script.getAttribute("type")?.trim() ?? "")) return true;
  return [...page.querySelectorAll("*")].some((element) =>
    element.getAttributeNames().some((name) => /^on[a-z]/.test(name)),
  );
}
