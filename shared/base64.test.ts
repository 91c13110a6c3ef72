import { setFlagsFromString } from "node:v8";
import { expect, onTestFinished, test } from "vitest";
import { isBase64 } from "./base64.ts";

test("tells base64 of any length from other texts, also in a program that has run for long", () => {
  // As engines do by themselves once they have compiled many expressions.
  setFlagsFromString("--no-regexp-optimization");
  onTestFinished(() => setFlagsFromString("--regexp-optimization"));
  const long = "A".repeat(9_000_000);
  for (const text of ["aZ09+/==", "AAA=", `${long}=`]) expect(isBase64(text)).toBe(true);
  for (const text of ["", "=", "==", "A=A=", "AA-_", "AAAA\n", "A===", `${long}?`]) expect(isBase64(text)).toBe(false);
});
