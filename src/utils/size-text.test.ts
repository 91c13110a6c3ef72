import { expect, test } from "vitest";
import { ensureLocaleLoaded, i18n } from "#src/i18n/index.ts";
import { formatBytes } from "./format-bytes.ts";

test("sizes have the decimal mark and the units of the interface's language", async () => {
  const sizes = [];
  for (const language of ["fr", "en"] as const) {
    await ensureLocaleLoaded(language);
    await i18n.changeLanguage(language);
    sizes.push([100, 1536, 1_610_612_736].map(formatBytes));
  }
  expect(sizes).toEqual([
    ["100 o", "1,5 ko", "1,5 Go"],
    ["100 B", "1.5 KB", "1.5 GB"],
  ]);
});
