import { expect, test } from "vitest";
import { localizeLegacyCronUtcText } from "./next-run-lines.ts";

const zone = "Asia/Shanghai";
test.each([
  ["下次执行：2026-01-01 00:00:00 UTC。", zone, "下次执行：（UTC+8）2026-01-01 08:00:00。"],
  ["**Next run:** 2026-06-30T23:30:00Z", "Asia/Kolkata", "**Next run:** （UTC+5:30）2026-07-01 05:00:00"],
  ["next run at 2026-01-01 02:00:00 UTC", "America/St_Johns", "next run at （UTC-3:30）2025-12-31 22:30:00"],
  ["Next run: 2026-99-01 00:00:00 UTC", zone, "Next run: 2026-99-01 00:00:00 UTC"],
  ["```\nNext run: 2026-01-01 00:00:00 UTC\n```", zone, "```\nNext run: 2026-01-01 00:00:00 UTC\n```"],
  ["Next run: 2026-01-01 00:00:00", zone, "Next run: 2026-01-01 00:00:00"],
])("%j in %s", (text, timezone, local) => {
  expect(localizeLegacyCronUtcText(text, timezone)).toBe(local);
});
