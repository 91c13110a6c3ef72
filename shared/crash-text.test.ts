import { expect, test } from "vitest";
import { processorTime } from "#test/support/processor-time.ts";
import { sanitizeCrashText } from "./crash-text.ts";

test.each([
  ["Bearer abc.def, next", "Bearer <removed>, next"],
  ["got eyJhbGciOi.eyJzdWIi.c2ln here", "got <removed> here"],
  ["GET /a?page=2&access_token=abc&x=1", "GET /a?page=2&access_token=<removed>&x=1"],
  ["ask ada.l+x@example.com now", "ask <removed> now"],
  ["at /home/ada/app/main.js:3:4", "at ~/app/main.js:3:4"],
  [String.raw`at C:\Users\Ada Love\app\main.js`, String.raw`at ~\app\main.js`],
  ['{"password": "a, \\"b\\" c", "user": 1}', '{"password=<removed>, "user": 1}'],
  [String.raw`{\"apiKey\":\"a\"b\",\"x\":1}`, String.raw`{\"apiKey=<removed>,\"x\":1}`],
  ["secret: one; two", "secret=<removed>; two"],
  ["a plain message", "a plain message"],
])("%s", (text, clean) => {
  expect(sanitizeCrashText(text)).toBe(clean);
});

test("the limit holds, and says so", () => {
  expect(sanitizeCrashText("x".repeat(12), 10)).toBe(`${"x".repeat(10)}…`);
  expect(sanitizeCrashText(`token=${"x".repeat(40)}`, 20)).toBe("token=<removed>…");
  expect(sanitizeCrashText("pin_token=1", 11)).toBe("pin_token=<…");
  expect(sanitizeCrashText("ask ada@example.com", 6)).toBe("ask <r…");
});

test("no text makes it slow", () => {
  const parts = ["a", "-token", "@", "/home/", "\\", " ", '"', 'token="\\'];
  const clean = () => parts.map((part) => sanitizeCrashText(part.repeat(8192 / part.length), 8192));
  expect(processorTime(clean)).toBeLessThan(500);
});
