import type { Locator, Page } from "playwright-core";

type Place = { x: number; y: number; width: number; height: number };

/** The page has drawn whatever has changed until now: what the first frame changes is drawn with the second. */
export const drawn = (page: Page): Promise<unknown> =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));

/** Where something stands once it doesn't move any more. */
export async function restingPlace(locator: Locator): Promise<Place> {
  await locator.evaluate(async (element) => {
    for (let before = ""; ;) {
      const now = JSON.stringify(element.getBoundingClientRect());
      if (now === before) return;
      before = now;
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    }
  });
  const place = await locator.boundingBox();
  if (!place) throw new Error("it can't be seen");
  return place;
}
