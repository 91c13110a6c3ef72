import type { Page } from "playwright-core";

/**
 * What the browser's database keeps for the user of a page, each entry as a text. The page makes the database, a little
 * later than this on a busy computer.
 */
export const keptEntries = (page: Page): Promise<string[]> =>
  page.evaluate(
    () =>
      new Promise<string[]>((resolve) => {
        const opening = indexedDB.open("morvane_uploads");
        opening.addEventListener("upgradeneeded", () => opening.transaction?.abort());
        opening.addEventListener("error", () => resolve([]));
        opening.addEventListener("success", () => {
          const reading = opening.result.transaction("files").objectStore("files").getAll();
          reading.addEventListener("success", () => resolve(reading.result.map((entry) => JSON.stringify(entry))));
        });
      }),
  );
