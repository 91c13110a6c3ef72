import { expect, test } from "vitest";
import { linesOf } from "./lines.ts";

test("lines end between words, whatever letters those have, and never before a mark that ends something", () => {
  const lines = (text: string, most: number) => [...linesOf(text, most, ({ length }) => length)];
  expect(lines("Heute geht es um die Präsentation für März.", 16)).toEqual([
    "Heute geht es um",
    "die Präsentation",
    "für März.",
  ]);
  expect(lines("Donaudampfschifffahrt", 10)).toEqual(["Donaudampf", "schifffahr", "t"]);
  expect(lines("我们明天见面吧。好", 7)).toEqual(["我们明天见面", "吧。好"]);
  expect(lines("张 伟说我们用API", 8)).toEqual(["张 伟说我们用", "API"]);
  expect(lines("one\n\ntwo", 6)).toEqual(["one", "", "two"]);
});
