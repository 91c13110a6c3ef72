import { expect, test } from "vitest";
import { offeredName } from "./offered-name.ts";

// The browser's own answers: it refuses each name on the left and takes the one on the right.
test.each([
  ['What "next"?.txt', "What _next__.txt"],
  [".env", "_.env"],
  ["~draft.txt~", "_~draft.txt~_"],
  [" notes. ", "_ notes. _"],
  ["\u202egpj.exe", "gpj.exe"],
  ["\u{1f468}\u200d\u{1f467}.png", "\u{1f468}\u{1f467}.png"],
  ["aux.tar.gz", "_aux.tar.gz"],
  ["home.url", "home.url_"],
  ["", "_"],
])("a name that can't be offered: %j", (name, offered) => expect(offeredName(name)).toBe(offered));

test("others stay as they are", () => {
  for (const name of ["年度 报告 100% #1&=+.md", "a~b..txt", "console.txt", "x.url.txt"]) {
    expect(offeredName(name)).toBe(name);
  }
});
