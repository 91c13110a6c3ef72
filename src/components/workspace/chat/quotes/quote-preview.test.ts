import { expect, test } from "vitest";
import { quotedLines, quotePreview } from "./quote-preview.ts";

test.each([
  [
    "**Everyone:** swimwear,\n\n- *a* towel\n- [x](https://a.example) and `code`",
    "Everyone: swimwear, a towel x and code",
  ],
  ["# Plan\n\n1. [ ] Read\n> said", "Plan Read said"],
  ["```js\nconst a = 2 * 3 * 4;\n```", "const a = 2 * 3 * 4;"],
  ["Two:\n\n| Cause | Share |\n| --- | ---: |\n| Price | 11 % |", "Two: Cause, Share; Price, 11 %;"],
  ["| | CO<sub>2</sub> |\n|---|---|\n| Car | 9 kg<br>or more |", "CO2; Car, 9 kg or more;"],
  ["my_file_name.txt costs 5*3", "my_file_name.txt costs 5*3"],
])("%j is quoted as %j", (text, shown) => {
  expect(quotePreview(text)).toBe(shown);
});

test("a list of quotes keeps their lines", () => {
  expect(quotedLines("1. **11:00** Cake\n2. [Guests](https://a.example)\n\n- `a.md`")).toBe(
    "1. 11:00 Cake\n2. Guests\n\n- a.md",
  );
  expect(quotedLines("Two:\n\n| Cause | Share |\n|---|--:|\n| Price | 11 % |\n\nSo.")).toBe(
    "Two:\n\nCause, Share\nPrice, 11 %\n\nSo.",
  );
});
