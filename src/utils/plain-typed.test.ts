import { expect, test } from "vitest";
import { normalizeVerificationCode } from "./account-identifiers.ts";
import { normalizePairingCode } from "./im-channel/keys/platform-keys.ts";
import { plainScheme, plainTyped } from "./plain-typed.ts";

test.each([
  ["１０６ＡＢ：９０", "106AB:90"],
  ["\u202A106\u200B90\u202C\n", "10690"],
  ["١٠٦٩", "1069"],
  ["۱۰۶۹", "1069"],
])("%j is meant as %s", (typed, meant) => expect(plainTyped(typed)).toBe(meant));

test.each([
  ["https：//example.com/wiki/ＡＢＣ", "https://example.com/wiki/ＡＢＣ"],
  [" HTTP:／／example.com", "HTTP://example.com"],
  ["example.com", "example.com"],
])("%s is the address %s", (typed, meant) => expect(plainScheme(typed)).toBe(meant));

test.each([
  ["Valid for 10 minutes: 123456.", "123456"],
  ["５分钟内有效，验证码１２３４５６", "123456"],
  ["123 456", "123456"],
  ["١٢٣٤٥٦", "123456"],
  ["12", "12"],
])("the code in %j is %s", (typed, code) => expect(normalizeVerificationCode(typed)).toBe(code));

test("a pairing code may be typed in wide letters", () =>
  expect(normalizePairingCode("ａｂ１２－cd34")).toBe("AB12CD34"));
