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

test("an office is furnished with pointer and keys, tried, saved, and stands there after the next start", async () => {
  const agents = [
    { id: "main", name: "Tolv", isMain: true },
    { id: "keeper", name: "Keeper" },
  ];
  const { home, page } = await signedInApplication({
    scenario: { name: "furnishing", agents, sessions: [], turns: [] },
  });
  const saved = () => home.clouds.Global.officeLayouts("demo@example.com");
  await page.setViewportSize({ width: 1024, height: 700 });
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByRole("button", { name: "Office", exact: true }).click();
  await page.locator("canvas[data-office-scene-ready=true]").waitFor({ timeout: 120_000 });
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

  // By hand: red where something stands already.
  await page.getByRole("tab", { name: "Lounge" }).click();
  await page.getByRole("button", { name: "Billiards table" }).click();
  await page.mouse.move(640, 330);
  await page.mouse.move(650, 340);
  await page.waitForTimeout(800);
  await look(page, "carried");
  await page.keyboard.press("Escape");
  // The sofa is taken with the pointer, and put down on free floor.
  await page.mouse.move(430, 331);
  await page.mouse.down();
  await page.mouse.move(575, 372, { steps: 4 });
  await look(page, "pulled");
  await page.mouse.up();
  await page.getByRole("button", { name: "Turn left" }).waitFor();
  await look(page, "selected");

  await page.getByRole("button", { name: "Try it" }).click();
  await page.getByRole("button", { name: "Go on furnishing" }).click();
  await save.click();
  await page.getByRole("button", { name: "Furnish the office" }).waitFor();
  await expect.poll(() => saved().map(({ name }) => name)).toEqual(["Our office"]);
  const plants = JSON.stringify(saved()[0]!.payload).split("catalog:plant-broadleaf").length;
  await page.reload();
  await page.getByRole("button", { name: "Furnish the office" }).click({ timeout: 60_000 });
  await page.getByRole("button", { name: /Our office/ }).waitFor();
  await look(page, "again");
  expect(plants).toBeGreaterThan(1);
});
