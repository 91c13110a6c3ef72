import { cleanup, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { SearchSnippet } from "./search-snippet.tsx";

afterEach(cleanup);

test.each<[string, string, string[]]>([
  ["one <mark>hit</mark> and <b>more</b>", "one hit and <b>more</b>", ["hit"]],
  ["an <mark>open end", "an open end", ["open end"]],
  ["a </mark>stray end", "a stray end", []],
  ["<mark>a</mark><mark>b</mark>", "ab", ["a", "b"]],
])("%s", (text, shown, hits) => {
  const { container } = render(<SearchSnippet text={text} />);
  expect([container.textContent, [...container.querySelectorAll("mark")].map((mark) => mark.textContent)]).toEqual([
    shown,
    hits,
  ]);
});
