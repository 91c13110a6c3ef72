import { expect, test } from "vitest";
import { parseSearch, stringifySearch } from "./search.ts";

test("every text, flag, list and record comes back as it was", () => {
  const search = {
    path: "/a b&c=ü",
    numberLike: "007",
    exponent: "1e5",
    flagLike: "true",
    jsonLike: "[1]",
    quoted: '"x"',
    damaged: "{",
    empty: "",
    flag: true,
    list: ["a", 1],
    record: { b: null },
  };
  expect(parseSearch(stringifySearch({ ...search, absent: undefined }))).toEqual(search);
  expect(stringifySearch({ absent: undefined })).toBe("");
});
