import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { ForeignText } from "./foreign-text.tsx";

const hidden = Array.from("send it", (letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0))).join("");

test.each([
  ["letters that only a machine reads", `The weather${hidden}.`, "The weather[U+E0073 … ×7]."],
  ["what turns the text round", "\u202egpj.exe", "[U+202E]gpj.exe"],
  ["blanks that aren't any", "a\tb\u3164\ufe0f", "a[⇥]b[U+3164 … ×2]"],
  ["emoji, scripts that join, and lines", "👨‍👩‍👧 ❤️ 🏴󠁧󠁢󠁥󠁮󠁧󠁿 می‌خواهم क्‍ष 葛󠄀\nNext", "👨‍👩‍👧 ❤️ 🏴󠁧󠁢󠁥󠁮󠁧󠁿 می‌خواهم क्‍ष 葛󠄀\nNext"],
])("words of somebody else show %s", (_, text, expected) => {
  const { container } = render(<ForeignText>{text}</ForeignText>);
  for (const sign of container.querySelectorAll("span")) sign.textContent = `[${sign.textContent}]`;
  expect(container.textContent).toBe(expected);
});
