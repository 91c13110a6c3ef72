import { expect, test } from "vitest";
import { shortHash } from "./short-hash.ts";

test.each([
  ["abc", "1a47e90bed4bbaaf"],
  ["", "811c9dc52f8b1c4d"],
])("%j is told by its 16 digits", (text, digits) => expect(shortHash(text)).toBe(digits));
