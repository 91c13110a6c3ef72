import { expect, test } from "vitest";
import { sayOfPerson } from "./person-name.ts";

test("of a face without a name is told in other words than the question that stands below it", () => {
  const told = ["", " Ada "].map((name) => [
    sayOfPerson("hiddenToast", { name }),
    sayOfPerson("mergeQuestion", { name }),
  ]);
  expect(told).toEqual([
    ["This face is hidden", "Is it the same face?"],
    ["\u2068Ada\u2069 is hidden", "Are both \u2068Ada\u2069?"],
  ]);
});
