import type { BrowserContextOptions, Page } from "playwright-core";
import { expect } from "vitest";
import type { HomeOptions } from "#sim/home.ts";
import { openSignedIn } from "../support/open-signed-in.ts";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

/** The photos of a device that has so many, as its owner sees them in a browser. */
export async function openPhotos(pictures: number, options: BrowserContextOptions = {}, more: HomeOptions = {}) {
  const keep = temporaryFolder();
  const scenario = { name: "photos", agents: [{ id: "main", name: "Tolv", isMain: true }], turns: [] };
  const home = await homeForTest({ pages: "out/pages", port: 0, keep, scenario, pictures, ...more });
  const profile = await openProfile({
    baseURL: home.ready.url ?? "",
    viewport: { width: 1280, height: 800 },
    ...options,
  });
  const page = await profile.newPage();
  await openSignedIn(page, home.clouds.Global.signIn("demo@example.com"));
  // As after a press in the rail the pointer rests where the pictures come.
  await page.mouse.move(600, 400);
  await page.evaluate(() => (location.hash = "#/workspace/photos"));
  await page.locator("[data-timeline-index] img").first().waitFor();
  const [device] = home.devices;
  if (!device) throw new Error("the home has no device");
  /** How often the device was asked for this. */
  const asked = (path: string) => home.world.journal.entries.filter((entry) => entry.path.endsWith(path)).length;
  /** The user looks again, and the page asks for the days and then for what is in view. */
  const countAnew = async () => {
    const [days, rows] = [asked("/time-buckets"), asked("/dblist")];
    await page.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
    await expect.poll(() => asked("/time-buckets") > days && asked("/dblist") > rows).toBe(true);
  };
  return { page, home, device, asked, countAnew, folder: `${keep}/files/${device.sn}`, ...lookAt(page) };
}

function lookAt(page: Page) {
  const grid = page.getByRole("group", { name: "Photos" });
  return {
    grid,
    /** Answers when the pictures have followed: until then, those of the place before are still there, and whole. */
    scrollTo: (top: number) =>
      grid.evaluate(async (element, top) => {
        element.scrollTop = top;
        for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      }, top),
    /** What stands under a point of the window. */
    under: (x: number, y: number) =>
      page.evaluate(
        ([x = 0, y = 0]) =>
          document.elementFromPoint(x, y)?.closest<HTMLElement>("[data-photo-selectable]")?.dataset["photoSelectable"],
        [x, y],
      ),
    /** Pictures that can be seen whole, the topmost first, with their middle. */
    seen: () =>
      grid.evaluate((element) => {
        const view = element.getBoundingClientRect();
        return [...element.querySelectorAll<HTMLElement>("[data-photo-selectable]")].flatMap((tile) => {
          const box = tile.getBoundingClientRect();
          const id = tile.dataset["photoSelectable"] ?? "";
          const isSeen = box.top >= view.top && box.bottom <= view.bottom;
          return isSeen ? [{ id, x: box.x + box.width / 2, y: box.y + box.height / 2 }] : [];
        });
      }),
    /** The name of the day or month that the topmost row belongs to. */
    topDay: () =>
      grid.evaluate((element) => {
        const { top } = element.getBoundingClientRect();
        const names = [...element.querySelectorAll<HTMLElement>("h2")];
        return names.findLast((name) => name.getBoundingClientRect().top <= top + 24)?.textContent;
      }),
  };
}
