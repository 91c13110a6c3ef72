import { expect, test } from "vitest";
import { componentPage, openProfile } from "../support/pages.ts";

test("any picture becomes an icon that a device can store", async () => {
  const page = await (await openProfile()).newPage();
  await page.goto(componentPage("test/apps/icon-page.tsx"));
  await page.waitForFunction(() => "icons" in globalThis);
  const wide = await page.evaluate(async () => icons.iconOf(await icons.pictureOf(1000, 500, "image/png", false)));
  expect(wide.size).toBe(256);
  // Only its middle, which is blue.
  for (const [red = 0, , blue = 0] of [wide.middle, wide.corner]) expect([red < 40, blue > 200]).toEqual([true, true]);
  const noise = await page.evaluate(async () => {
    const file = await icons.pictureOf(1400, 1400, "image/png", true);
    return { from: file.size, ...(await icons.iconOf(file)) };
  });
  expect(noise.from).toBeGreaterThan(5_000_000);
  expect(noise.length).toBeLessThanOrEqual(65_536);
  const failures = await page.evaluate(() =>
    Promise.all([
      icons.failureOf(new Blob(["a"], { type: "text/plain" })),
      icons.failureOf(new Blob(["a"], { type: "image/png" })),
      icons.failureOf(new Blob([new Uint8Array(8 * 1024 * 1024 + 1)], { type: "image/png" })),
    ]),
  );
  expect(failures.map((failure) => failure.split(": ")[1])).toEqual([
    "invalid-type",
    "decode-failed",
    "input-too-large",
  ]);
});
