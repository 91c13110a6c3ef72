import { expect, test } from "vitest";
import { firstCharacter } from "./characters.ts";

test.each([
  ["Tolv", "T"],
  ["小助手", "小"],
  ["O\u0308l", "O\u0308"],
  ["👩‍🔬 Ada", "👩‍🔬"],
  ["🇩🇪🇫🇷", "🇩🇪"],
  ["กำ", "กำ"],
  ["🦊", "🦊"],
  ["", ""],
])("%s begins with %s", (text, first) => {
  expect(firstCharacter(text)).toBe(first);
});
