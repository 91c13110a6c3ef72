import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";
import { useDevice } from "../support/use-device.ts";

test("the apps of one device are never on screen while the page works with another one", async () => {
  const { page } = await signedInApplication();
  const rail = page.getByRole("navigation", { name: "Main" });
  const open = (name: string) => rail.getByRole("button", { name, exact: true }).click();
  await open("Apps");
  await page.getByRole("button", { name: "Open Pantry" }).hover();
  await page.getByRole("button", { name: "More actions for Pantry" }).click();
  await page.getByRole("menuitem", { name: "Edit" }).click();
  await page.getByRole("dialog").getByLabel("Name").fill("Pantry in town");
  await page.getByRole("dialog").getByRole("button", { name: "Save" }).click();
  await open("Pantry in town");
  await page.frameLocator('iframe[title="Pantry in town"]').getByRole("heading").first().waitFor();
  await open("Household budget");

  await useDevice(page, "Cabin");
  const strangers = page.evaluate(
    () =>
      new Promise<string[]>((done) => {
        const seen: string[] = [];
        const look = () => {
          const frames = [...document.querySelectorAll("iframe")].map(({ title }) => title);
          if (frames.includes("Pantry in town")) seen.push("frame");
          if (document.body.textContent?.includes("Pantry in town")) seen.push("words");
        };
        const observer = new MutationObserver(look);
        observer.observe(document, { subtree: true, childList: true, characterData: true });
        look();
        Object.assign(globalThis, { stopLooking: () => (observer.disconnect(), done(seen)) });
      }),
  );
  await open("Pantry");
  await page.frameLocator('iframe[title="Pantry"]').getByRole("heading").first().waitFor();
  await open("Apps");
  await page.getByRole("button", { name: "Open Pantry", exact: true }).waitFor();
  await page.evaluate(() => (globalThis as unknown as { stopLooking: () => void }).stopLooking());
  expect(await strangers).toEqual([]);
  await useDevice(page, "Study");
  await rail.getByRole("button", { name: "Pantry in town", exact: true }).waitFor();
});
