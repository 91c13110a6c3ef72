import { expect, test } from "vitest";
import { pasteCloudActivationCode, typeCloudActivationCode } from "./activation-code.ts";

test.each([
  ["", "tolv-clou dren-t007 and more", undefined, undefined, "TOLVCLOUDRENT007"],
  ["", "Your code: TOLVCLOUDRENT007.", undefined, undefined, "TOLVCLOUDRENT007"],
  ["TOLVXXXXDRENT007", "clou", 4, 8, "TOLVCLOUDRENT007"],
  ["TOLVXDRENT007", "cloud host", 4, 5, "TOLVCLOUDRENT007"],
  ["TOLVCLOUDRENT007", "x", 3, 3, "TOLVCLOUDRENT007"],
  ["TOLV", " - ", 0, 4, ""],
])("%s with %s over %s to %s", (code, pasted, start, end, result) => {
  expect(pasteCloudActivationCode(code, pasted, start, end)).toBe(result);
});

test.each([
  ["tolv-cloud|", "TOLVCLOUD|"],
  ["ＴＯＬＶｃｌｏｕｄｒｅｎｔ００７|", "TOLVCLOUDRENT007|"],
  ["your code: TOLVCLOUDRENT007|", "YOURCODETOLVCLOU|"],
  ["TOLVx|CLOUDRENT007", "TOLV|CLOUDRENT007"],
])("%s in the field becomes %s", (field, becomes) => {
  const { code, caret } = typeCloudActivationCode(field.replace("|", ""), field.indexOf("|"));
  expect(`${code.slice(0, caret)}|${code.slice(caret)}`).toBe(becomes);
});
