import { expect, test } from "vitest";
import { quotePreview } from "./quote-preview.ts";

test.each([
  [
    "**Everyone:** swimwear,\n\n- *a* towel\n- [x](https://a.example) and `code`",
    "Everyone: swimwear, a towel x and code",
  ],
  ["# Plan\n\n1. [ ] Read\n> said", "Plan Read said"],
  ["```js\nconst a = 2 * 3 * 4;\n```", "const a = 2 * 3 * 4;"],
  ["Two:\n\n| Cause | Share |\n| --- | ---: |\n| Price | 11 % |", "Two: Cause, Share; Price, 11 %;"],
  ["my_file_name.txt costs 5*3", "my_file_name.txt costs 5*3"],
])("%j is quoted as %j", (text, shown) => {
  expect(quotePreview(text)).toBe(shown);
});
