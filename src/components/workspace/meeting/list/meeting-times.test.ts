import { expect, test } from "vitest";
import { ensureLocaleLoaded, i18n } from "#src/i18n/index.ts";
import { lengthOf } from "./meeting-times.ts";

test.each([
  ["ja", "1時間23分"],
  ["zh-CN", "1小时23分钟"],
  ["ko", "1시간 23분"],
  ["fr", "1 h 23 min"],
] as const)("a length has the blanks that %s writes", async (language, text) => {
  await ensureLocaleLoaded(language);
  await i18n.changeLanguage(language);
  const written = lengthOf(83 * 60_000).replace(/\s/g, " ");
  await i18n.changeLanguage("en");
  expect(written).toBe(text);
});
