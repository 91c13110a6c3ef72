import type { Element, Root, Text } from "hast";
import { kindOf, LIST_ITEM } from "./split-blocks.ts";

/** Whatever could be more than itself. */
const MARKS = /[\\`*_~[\]<>&$|\t]|:\/\/|www\.|@|^\s|\s$/i;

const at = (offset: number) => ({ start: { line: 1, column: 1, offset }, end: { line: 1, column: 1, offset } });
const text = (value: string, offset: number): Text => ({ type: "text", value, position: at(offset) });
const element = (tagName: string, children: (Element | Text)[]): Element => ({
  type: "element",
  tagName,
  properties: {},
  children,
  position: at(0),
});

/** The tree of a single line that holds nothing but words. Most do, and they need no parser. */
export function parsePlainLine(line: string, isInline = false): Root | undefined {
  if (line.includes("\n")) return undefined;
  const kind = isInline ? "text" : kindOf(line);
  const marker = kind === "list" ? LIST_ITEM.exec(line)![0] : "";
  const words = line.slice(marker.length);
  if (!words || MARKS.test(words) || (kind !== "text" && kind !== "list")) return undefined;
  if (marker && kindOf(words) !== "text") return undefined;
  const running = text(words, marker.length);
  const drawn = marker ? element("ul", [element("li", [running])]) : element("p", [running]);
  return { type: "root", children: [drawn] };
}
