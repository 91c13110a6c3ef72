import { expect, test } from "vitest";
import { restingPlace } from "../support/at-rest.ts";
import { componentPage, openProfile } from "../support/pages.ts";

test("whoever clicks on and on agrees to nothing, and one press answers one question at the price that was seen", async () => {
  const page = await (await openProfile({ viewport: { width: 500, height: 400 } })).newPage();
  // However busy the computer is, no more time passes for the page than the test says.
  await page.clock.install({ time: 0 });
  await page.goto(componentPage("test/kit/agreeing-page.tsx"));
  const button = page.getByRole("button").first();
  const { x, y, width, height } = await restingPlace(button);
  await page.clock.pauseAt(3_600_000);
  const agreed = () => page.locator("output").textContent();
  for (let at = 0; at < 15; at++) {
    await page.mouse.click(x + width / 2, y + height / 2);
    await page.clock.runFor(200);
  }
  expect(await agreed()).toBe("");

  const rest = () => expect.poll(async () => (await page.clock.runFor(1000), button.isEnabled())).toBe(true);
  await rest();
  await button.dblclick();
  expect(await agreed()).toBe("1 for 20");
  await page.getByRole("button", { name: "Dearer" }).click();
  await button.dispatchEvent("click");
  expect(await agreed()).toBe("1 for 20");
  await rest();
  await button.click();
  expect(await agreed()).toBe("1 for 20,2 for 1020");
});
