import { expect, test } from "vitest";
import { parsedPages } from "./parsed-source.ts";
import { indexFindText, nextMatchIndex, searchFindIndex } from "./search.ts";

const found = (text: string, query: string) =>
  searchFindIndex(indexFindText([text]), query).matches.map(({ start, end }) => text.slice(start, end));

test.each([
  ["The Air FILTER", "filter", ["FILTER"]],
  ["one  two\tone\ntwo", " one two ", ["one  two", "one\ntwo"]],
  ["空气过\n滤器，过\n\n滤器", "过滤", ["过\n滤"]],
  ["空气过\n\n滤器", "过 滤", ["过\n\n滤"]],
  ["word\n滤器", "word 滤", ["word\n滤"]],
  ["aaa", "aa", ["aa"]],
  // A small letter that is longer than the large one leaves all places behind it right.
  ["İİ x İstanbul", "stan", ["stan"]],
  ["a.c abc", "a.c", ["a.c"]],
  ["𠀀\n𠀀", "𠀀𠀀", ["𠀀\n𠀀"]],
  ["anything", "  ", []],
])("in %j, %j finds %j", (text, query, matches) => {
  expect(found(text, query)).toEqual(matches);
});

test("ten thousand matches are listed, and it is told when more are there or a text is too long", () => {
  const search = (count: number) => searchFindIndex(indexFindText(["x ".repeat(count)]), "x");
  expect([search(10_000).limited, search(10_001).limited, search(10_001).matches.length]).toEqual([
    false,
    true,
    10_000,
  ]);
  const long = indexFindText(["a", "b".repeat(4 * 1024 * 1024), "c"]);
  expect([long.sections.length, long.limited]).toEqual([1, true]);
  expect([nextMatchIndex(0, 3, -1), nextMatchIndex(2, 3, 1), nextMatchIndex(4, 0, 1)]).toEqual([2, 0, 0]);
});

test("a text names the pages of its original, but not within code", () => {
  const text = "Title\n<!-- page:1 -->\nOne\n```\n<!-- page:2 -->\n```\n<!--page:9-->\nNine\n<!-- page:2 -->\n \n";
  expect(parsedPages(text, 4)).toEqual([
    { page: undefined, text: "Title\n" },
    { page: 1, text: "One\n```\n<!-- page:2 -->\n```\n" },
    { page: undefined, text: "Nine\n" },
  ]);
});
