import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { drawn } from "../support/at-rest.ts";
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
  await page.setViewportSize({ width: 800, height: 420 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  await page.getByRole("button", { name: "More", exact: true }).click();
  // Where drawing is slow, no button ever stands still for Playwright.
  const press = (role: "button" | "tab", name: { name: string; exact?: boolean }) =>
    page.getByRole(role, name).dispatchEvent("click", undefined, { timeout: 100_000 });
  await press("button", { name: "Office", exact: true });
  const furnish = page.getByRole("button", { name: "Furnish the office" });
  await furnish.focus();
  await furnish.dispatchEvent("click", undefined, { timeout: 100_000 });
  await look(page, "begin");

  // Without a pointer it is put down by itself, and walks with the arrows.
  const save = page.getByRole("button", { name: "Save", exact: true });
  await expect.poll(() => save.isDisabled()).toBe(true);
  // What stands there already is reached with the arrows, and only then pushed by them.
  const told = (name: string) =>
    page.getByRole("status").getByText(name, { exact: true }).waitFor({ timeout: 100_000 });
  await page.keyboard.press("ArrowLeft");
  await told("Rug");
  await expect.poll(() => page.getByRole("status").getByText("Shift and an arrow key move it").count()).toBe(1);
  // Keys in the rail aren't meant for the furniture.
  await page.getByRole("button", { name: "Office", exact: true }).focus();
  await page.keyboard.press("Delete");
  await page.getByRole("button", { name: "Turn left" }).focus();
  await page.keyboard.press("Escape");
  await page.keyboard.press("ArrowRight");
  await told("Window");
  await look(page, "selected");
  await page.keyboard.press("Escape");
  expect(await save.isDisabled()).toBe(true);
  await press("tab", { name: "Plants" });
  await page.getByRole("button", { name: "Large plant" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Turn left" }).waitFor();
  await look(page, "placed");
  await page.keyboard.press("Delete");
  await expect.poll(() => save.isDisabled()).toBe(true);
  await press("button", { name: "Undo" });
  await expect.poll(() => save.isDisabled()).toBe(false);
  await page.keyboard.press("Control+y");
  await expect.poll(() => save.isDisabled()).toBe(true);
  await page.keyboard.press("Control+z");
  await expect.poll(() => save.isDisabled()).toBe(false);

  // By hand it is carried until it fits somewhere.
  await page.locator("canvas[data-office-scene-ready=true]").waitFor({ timeout: 200_000 });
  await page.getByRole("button", { name: "Small plant" }).dispatchEvent("click", { detail: 1 });
  const refusal = page.getByRole("status").filter({ hasText: /already there|stay inside|use it|sit at|clear/ });
  for (let x = 400; x < 760; x += 30) {
    await page.mouse.move(x, 190);
    await drawn(page);
    if (!(await refusal.isVisible())) break;
  }
  await look(page, "carried");
  await page.mouse.down();
  await page.mouse.up();
  await page.getByRole("button", { name: "Turn left" }).waitFor();
  await look(page, "put");

  await save.dispatchEvent("click");
  await page.getByRole("button", { name: "Furnish the office" }).waitFor();
  await expect.poll(() => saved().map(({ name }) => name)).toEqual(["Our office"]);
  expect(JSON.stringify(saved()[0]!.payload)).toMatch(/plant-broadleaf.*plant-succulent/);
});
