import { expect, test } from "vitest";
import { visibleParts } from "./visible-text.ts";

const shown = (text: string) =>
  visibleParts(text)
    .map((part) => ("sign" in part ? `[${part.sign}]` : part.text))
    .join("");

test.each([
  ["npx", "npx"],
  ["Allotment, south slope", "Allotment, south slope"],
  ["\t", "[tab]"],
  ["", "[empty]"],
  ["safe\u202egnp.sh", "safe[U+202E]gnp.sh"],
  ["a\u200bb", "a[U+200B]b"],
  ["p\u0430ypal", "p[U+0430]ypal"],
  ["\u0441\u0440", "[U+0441][U+0440]"],
  ["Привет, мир", "Привет, мир"],
  ["天气", "天气"],
  ["rm ", "rm [space]"],
])("%j is shown as %s", (text, seen) => expect(shown(text)).toBe(seen));
