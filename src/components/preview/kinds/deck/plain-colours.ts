import type { Package } from "../package/unpack.ts";

const COLOUR = /<(?:\w+:)?\w*Clr\b/g;
const ATTRIBUTE = /\s+([\w:.-]+)\s*=\s*(?:"([^"<]*)"|'([^'<]*)')/y;
const END = /\s*\/?>/y;

/** A colour is a few letters and digits. What its author calls it is never drawn. */
function isPlain(text: string, start: number): boolean {
  let at = start;
  for (;;) {
    ATTRIBUTE.lastIndex = at;
    const found = ATTRIBUTE.exec(text);
    if (!found) break;
    const [all, name, value = found[3] ?? ""] = found;
    if (name !== "name" && /[>(&]/.test(value)) return false;
    at += all.length;
  }
  END.lastIndex = at;
  return END.test(text);
}

/** Colours become styles of the page, where one that is something else could fetch from elsewhere. */
export const hasPlainColours = (parts: Package): boolean =>
  Object.entries(parts).every(([name, bytes]) => {
    if (!/\.xml$/i.test(name)) return true;
    const text = new TextDecoder().decode(bytes);
    return [...text.matchAll(COLOUR)].every(({ index, 0: start }) => isPlain(text, index + start.length));
  });
