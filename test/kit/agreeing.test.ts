import { expect, test } from "vitest";
import { componentPage, openProfile } from "../support/pages.ts";

test("whoever clicks on and on agrees to nothing, and one press answers one question at the price that was seen", async () => {
  const page = await (await openProfile({ viewport: { width: 500, height: 400 } })).newPage();
  await page.goto(componentPage("test/kit/agreeing-page.tsx"));
  const button = page.getByRole("button").first();
  const { x, y, width, height } = (await button.boundingBox())!;
  const agreed = () => page.locator("output").textContent();
  // The clicks come from the page itself, or a busy computer would make pauses between them.
  const clicks = page.evaluate(
    async ([left, top]) => {
      for (let at = 0; at < 15; at++) {
        const on = document.elementFromPoint(left!, top!)!;
        for (const name of ["pointerdown", "pointerup"]) on.dispatchEvent(new PointerEvent(name, { bubbles: true }));
        (on as HTMLElement).click();
        const until = performance.now() + 200;
        while (performance.now() < until) await new Promise((resolve) => setTimeout(resolve, 5));
      }
    },
    [x + width / 2, y + height / 2],
  );
  await clicks;
  expect(await agreed()).toBe("");

  await button.dblclick();
  expect(await agreed()).toBe("1 for 20");
  await page.getByRole("button", { name: "Dearer" }).click();
  await button.dispatchEvent("click");
  expect(await agreed()).toBe("1 for 20");
  await button.click();
  expect(await agreed()).toBe("1 for 20,2 for 1020");
});
