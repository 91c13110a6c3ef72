import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";

const LAKE = "morvane:u1:main:lake";
const openOffice = async (page: Page) => {
  // Without a graphics card each frame costs what it shows.
  await page.setViewportSize({ width: 800, height: 420 });
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByRole("button", { name: "Office", exact: true }).click();
};
/** Strokes that the page draws from now on. */
const countStrokes = (page: Page) =>
  page.evaluate(() => {
    const counted = globalThis as unknown as { strokes: number };
    counted.strokes = 0;
    const gl = WebGL2RenderingContext.prototype;
    for (const name of ["drawElements", "drawElementsInstanced"] as const) {
      const draw = gl[name] as (...given: unknown[]) => void;
      gl[name] = function (...given: unknown[]) {
        counted.strokes++;
        draw.apply(this, given);
      };
    }
  });
const strokes = (page: Page) => page.evaluate(() => (globalThis as unknown as { strokes: number }).strokes);

test("the office opens from the rail, shows who works, leads to their chat, and rests while one is elsewhere", async () => {
  const talk = { agent: "main", id: LAKE, title: "Lake", turns: [{ user: "Plan it", steps: [{ say: "Here." }] }] };
  const agents = [
    { id: "main", name: "Tolv", isMain: true },
    { id: "keeper", name: "Keeper" },
    { id: "scout", name: "Scout" },
  ];
  const { home, page } = await signedInApplication({
    scenario: { name: "office", agents, sessions: [talk], turns: [] },
  });
  await countStrokes(page);
  await openOffice(page);
  const roster = page.getByRole("region", { name: "Office" });
  const names = await roster.getByRole("button").allTextContents();
  expect(names).toEqual(["Tolv", "Keeper", "Scout"]);
  // Who is across the street has no name in the picture.
  const named = page.locator("[data-office-resident-identity]:visible");
  await expect.poll(() => named.count()).toBeGreaterThan(0);

  const state = roster.getByRole("listitem").first().locator("[aria-live]");
  const steps = [{ say: "The boat is booked.", hold: "boat", chunk: 4 }];
  await expect.poll(() => home.devices[0]!.startTurn(LAKE, steps)).toBe(true);
  await expect.poll(() => state.textContent()).toMatch(/Thinking|Answering/);
  home.world.holds.release("boat");
  await expect.poll(() => state.textContent()).toBe("Done");

  await page.getByRole("button", { name: "Files", exact: true }).click();
  await page.waitForTimeout(300);
  const before = await strokes(page);
  await page.waitForTimeout(1000);
  expect([before > 0, (await strokes(page)) - before]).toEqual([true, 0]);
  await page.getByRole("button", { name: "Office", exact: true }).click();
  await expect.poll(() => strokes(page)).toBeGreaterThan(before);

  const someone = named.first();
  const { id, x, y } = await someone.evaluate((label) => {
    const { left, top, width, height } = label.getBoundingClientRect();
    return { id: label.dataset["officeResidentIdentity"], x: left + width / 2, y: top + height / 2 };
  });
  await page.mouse.click(x, y);
  await page.waitForURL(new RegExp(`workspace/chat/${id}`));
});

test("without graphics everybody is a list that works; switched off, the office leaves the rail", async () => {
  const { page } = await signedInApplication();
  await page.evaluate(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  await openOffice(page);
  await page.getByText("This computer can't show 3D pictures.").waitFor();
  await page.getByRole("button", { name: /^Keeper: Free/ }).click();
  await page.waitForURL(/workspace\/chat\/keeper/);

  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  await page.getByRole("button", { name: "This app" }).click();
  await page.getByRole("switch", { name: "Office" }).click();
  await page.keyboard.press("Escape");
  await expect.poll(() => page.getByRole("button", { name: "Office", exact: true }).count()).toBe(0);
  await page.evaluate(() => {
    location.hash = "#/workspace/agent-office?focusAgentId=scout";
  });
  await page.waitForURL(/workspace\/chat/);
});
