import { expect, test } from "vitest";
import type { FoundFile } from "#src/services/device-files/search.ts";
import { withoutFarMeanings } from "./shown-results.ts";

const files = (...names: string[]) => names.map((name) => ({ path: name, filename: name }) as FoundFile);

test.each([
  ["what has the very words stands below a few that are close in meaning", ["plan"], ["a", "b", "c", "plan"]],
  ["without any such words all that is close in meaning is shown", [], ["a", "b", "c", "d", "e"]],
])("%s", (_, words, expected) => {
  const found = { byWords: files(...words), byMeaning: files("a", "b", "c", "d", "e") };
  expect(withoutFarMeanings([...found.byMeaning, ...found.byWords], found).map(({ path }) => path)).toEqual(expected);
});
