import { expect, test } from "vitest";
import { componentPage, openProfile } from "#test/support/pages.ts";

/** The focus is to go on at "next", if anywhere. */
const parts = {
  "the next control": `<main><button>a</button><p><button id="goes"></button></p><p><button id="next"></button></p></main>`,
  "the one before, as none follows": `<main><button>a</button><button id="next"></button><p><button id="goes"></button></p></main>`,
  "the next one, as this can't be used any more": `<aside><button id="goes" class="stays"></button><button id="next"></button></aside>`,
  "the home of the part": `<main data-focus-home="input"><p><button id="goes"></button><button>a</button></p><input id="next"></main>`,
  "its row": `<main data-focus-home="input"><input><p><button data-row-stop id="next"></button><i><button id="goes"></button></i></p><button data-row-stop>a</button></main>`,
  "the next row": `<main data-focus-home="input"><input><ul><li><button data-row-stop>a</button></li><li><button data-row-stop id="goes"></button></li><li><button data-row-stop id="next"></button></li></ul></main>`,
  "the dialog itself": `<button>a</button><div role="dialog" tabindex="-1" id="next"><p><button id="goes"></button></p></div>`,
  "nothing, as a whole page goes": `<button>a</button><button id="goes"></button><main></main>`,
};

test("whose button goes with its press goes on beside it, where the key that is still held down presses nothing", async () => {
  const page = await (await openProfile()).newPage();
  await page.goto(componentPage("test/kit/high-contrast-page.tsx"));
  await page.getByRole("switch").first().waitFor();
  await page.evaluate(() => {
    document.addEventListener("click", ({ target }) => {
      const button = target as HTMLButtonElement;
      if (button.className === "stays") button.disabled = true;
      else button.remove();
    });
  });
  const ended: Record<string, string | undefined> = {};
  for (const [name, part] of Object.entries(parts)) {
    await page.evaluate((html) => {
      document.body.innerHTML = html;
      document.getElementById("goes")?.focus();
    }, part);
    await page.keyboard.down("Enter");
    // Who isn't led on by now won't be.
    await page.evaluate(async () => {
      for (let frame = 0; frame < 4; frame++) await new Promise(requestAnimationFrame);
    });
    await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    ended[name] = await page.evaluate(() => document.activeElement?.id);
  }
  expect(ended).toEqual({
    ...Object.fromEntries(Object.keys(parts).map((name) => [name, "next"])),
    "nothing, as a whole page goes": "",
  });
});
