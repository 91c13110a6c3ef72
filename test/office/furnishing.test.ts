import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";

/** For whoever wants to look: a folder for pictures. */
const look = (page: Page, name: string) =>
  process.env["LOOK"]
    ? page
        .waitForTimeout(2500)
        .then(() => page.screenshot({ path: `${process.env["LOOK"]}/${name}.png`, timeout: 120_000 }))
    : undefined;

test("an office is furnished with pointer and keys, tried, saved, and is in the cloud", async () => {
  const agents = [
    { id: "main", name: "Tolv", isMain: true },
    { id: "keeper", name: "Keeper" },
  ];
  const { home, page } = await signedInApplication({
    scenario: { name: "furnishing", agents, sessions: [], turns: [] },
  });
  const saved = () => home.clouds.Global.officeLayouts("demo@example.com");
  // Without a graphics card each frame costs what it shows.
  await page.setViewportSize({ width: 860, height: 560 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByRole("button", { name: "Office", exact: true }).click();
  await page.getByRole("button", { name: "Furnish the office" }).click();
  await look(page, "begin");

  // Without a pointer it is put down by itself, and walks with the arrows.
  const save = page.getByRole("button", { name: "Save", exact: true });
  await expect.poll(() => save.isDisabled()).toBe(true);
  await page.getByRole("tab", { name: "Plants" }).click();
  await page.getByRole("button", { name: "Large plant" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Turn left" }).waitFor();
  await look(page, "placed");
  await page.keyboard.press("Delete");
  await expect.poll(() => save.isDisabled()).toBe(true);
  await page.getByRole("button", { name: "Undo" }).click();
  await expect.poll(() => save.isDisabled()).toBe(false);

  // By hand it goes where the pointer goes.
  await page.getByRole("button", { name: "Redo" }).click();
  await page.getByRole("button", { name: "Large plant" }).focus();
  await page.keyboard.press("Enter");
  const tools = page.getByRole("toolbar");
  const at = (await tools.boundingBox())!;
  const [x, y] = [at.x + at.width / 2, at.y + at.height + 22];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x - 70, y + 8, { steps: 4 });
  await look(page, "pulled");
  await page.mouse.up();
  await expect.poll(async () => Math.round((await tools.boundingBox())!.x - at.x) < -40).toBe(true);
  await look(page, "put");

  await page.getByRole("button", { name: "Try it" }).click();
  await page.getByRole("button", { name: "Go on furnishing" }).click();
  await save.click();
  await page.getByRole("button", { name: "Furnish the office" }).waitFor();
  await expect.poll(() => saved().map(({ name }) => name)).toEqual(["Our office"]);
  expect(JSON.stringify(saved()[0]!.payload)).toContain("catalog:plant-broadleaf");
  await page.getByRole("button", { name: "Furnish the office" }).click();
  await page.getByRole("button", { name: /Our office/ }).waitFor();
  await look(page, "again");
});
