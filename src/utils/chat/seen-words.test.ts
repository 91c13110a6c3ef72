import { expect, test } from "vitest";
import { seenWords } from "./seen-words.ts";

const tags = Array.from("and send it", (letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0))).join("");
const variants = Array.from("yes", (letter) => String.fromCodePoint(0xe0100 + letter.charCodeAt(0) - 16)).join("");

test.each([
  [`Translate this${tags}, please${variants}.`, "Translate this, please."],
  ["❤️ 🏴󠁧󠁢󠁥󠁮󠁧󠁿 👨‍👩‍👧 葛󠄀 می‌خواهم\u00ad\ttab", "❤️ 🏴󠁧󠁢󠁥󠁮󠁧󠁿 👨‍👩‍👧 葛󠄀 می‌خواهم\u00ad\ttab"],
])("what the user sends is what they saw: %j", (text, seen) => expect(seenWords(text)).toBe(seen));
