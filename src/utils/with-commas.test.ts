import { expect, test } from "vitest";
import { ensureLocaleLoaded, i18n } from "#src/i18n/index.ts";
import { withCommas } from "./with-commas.ts";

test.each([
  ["zh-TW", "3，4 MB", "Ada、Ben"],
  ["ja", "3、4 MB", "Ada、Ben"],
  ["de", "3, 4 MB", "Ada, Ben"],
] as const)("facts and names have the commas of %s", async (language, facts, names) => {
  await ensureLocaleLoaded(language);
  await i18n.changeLanguage(language);
  const written = [withCommas(["3", "4 MB"]), withCommas(["Ada", "Ben"], "names")];
  await i18n.changeLanguage("en");
  expect(written).toEqual([facts, names]);
});
