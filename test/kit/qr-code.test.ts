import { expect, test } from "vitest";
import { componentPage, openProfile } from "../support/pages.ts";
import { readQr } from "../support/read-qr.ts";

const TEXTS = [
  "https://pay.sim-cloud.example/7",
  "微信登录 ✓",
  "https://bind.example/?ticket=".padEnd(512, "aB3-"),
  "x".padEnd(2300, "Zy9_"),
];

test.each(["light", "dark"] as const)(
  "a camera reads every code of a %s screen, up to the longest",
  async (colorScheme) => {
    const page = await (await openProfile({ colorScheme, viewport: { width: 800, height: 700 } })).newPage();
    await page.goto(`${componentPage("test/kit/qr-code-page.tsx")}#${encodeURIComponent(JSON.stringify(TEXTS))}`);
    await page.getByRole("img").first().waitFor();
    const codes = await page.getByRole("img").all();
    const read = [];
    for (const code of codes) read.push(readQr(await code.screenshot()));
    expect(read).toEqual(TEXTS);
  },
);
