import { expect, test } from "vitest";
import en from "./locales/en/index.ts";
import zhCN from "./locales/zh-CN/index.ts";

/** Every key with the parameters that its text takes. */
function keysOf(value: unknown, path = ""): string[] {
  if (typeof value === "string") return [`${path} ${(value.match(/{{\w+}}/g) ?? []).sort().join()}`];
  return Object.entries(value as object).flatMap(([key, inner]) => keysOf(inner, `${path}.${key}`));
}

test("Simplified Chinese has every text that English has", () => {
  expect(keysOf(zhCN).sort()).toEqual(keysOf(en).sort());
});
