import { rmSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { startHome } from "#sim/home.ts";
import { composerOf, signIn } from "#test/support/sign-in.ts";
import { build } from "#tools/build.ts";
import { openBrowser } from "../browser.ts";
import { longestTask } from "../longest-task.ts";
import type { Row } from "../row.ts";

const PHOTOS = 20;
declare let photos: File[];

/** As a camera of 12 megapixels takes them. */
async function takePhotos(page: Page): Promise<void> {
  await page.evaluate(async (count) => {
    const canvas = new OffscreenCanvas(4000, 3000);
    const context = canvas.getContext("2d");
    const taken = [];
    if (!context) throw new Error("This browser can't draw");
    for (let photo = 0; photo < count; photo += 1) {
      for (let spot = 0; spot < 9000; spot += 1) {
        context.fillStyle = `hsl(${(spot * 37 + photo * 18) % 360} 50% 50%)`;
        context.fillRect((spot * 7919) % 4000, (spot * 104_729) % 3000, 60, 40);
      }
      taken.push(
        new File([await canvas.convertToBlob({ type: "image/jpeg" })], `${photo}.jpg`, { type: "image/jpeg" }),
      );
    }
    Object.assign(globalThis, { photos: taken });
  }, PHOTOS);
}

export default {
  name: `The page's longest task while ${PHOTOS} photos of 12 megapixels are attached`,
  unit: "ms",
  goal: { value: 50 },
  rounds: 3,
  async prepare(scope) {
    await build();
    const keep = await mkdtemp(join(tmpdir(), "photos-"));
    scope.add(() => rmSync(keep, { recursive: true, force: true }));
    const home = await startHome({ keep, pages: "out/pages", port: 0, scenario: { name: "photos", turns: [] } });
    scope.add(() => void home.close());
    const browser = await openBrowser(scope);
    const page = await browser.newPage();
    await page.goto(home.ready.url ?? "");
    await signIn(page);
    await takePhotos(page);
    const files = page.getByRole("list", { name: "Files for this message" });
    return {
      ours: async () => {
        const longest = await longestTask(browser, async () => {
          await composerOf(page).evaluate((composer) => {
            const dataTransfer = new DataTransfer();
            for (const photo of photos) dataTransfer.items.add(photo);
            composer.dispatchEvent(new DragEvent("drop", { bubbles: true, dataTransfer }));
          });
          // From then on the device's own pictures are shown.
          await files
            .locator("img")
            .nth(PHOTOS - 1)
            .waitFor();
        });
        for (let photo = 0; photo < PHOTOS; photo += 1)
          await files
            .getByRole("button", { name: /^Remove/ })
            .first()
            .click({ force: true });
        return longest;
      },
    };
  },
} satisfies Row;
