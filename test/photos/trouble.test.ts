import { expect, test } from "vitest";
import { openPhotos } from "./open-photos.ts";

test("what the line breaks is told and can be done again, and nothing comes twice", async () => {
  const { page, grid, home } = await openPhotos(5000);
  const bar = page.getByRole("toolbar");
  const cards = (name: RegExp) => page.getByRole("button", { name });
  await grid.locator("[data-timeline-index='0'] [data-photo-cover]").focus();
  await page.keyboard.press("Control+a");
  await bar.getByRole("button", { name: "Add to album" }).click();
  const album = page.getByRole("dialog").getByRole("button", { name: /^For the kitchen/ });
  await page.route("**/api/v1/album/*/items", async (route) => {
    // The device has them, and nobody hears of it.
    if (route.request().method() !== "POST") return route.continue();
    await route.fetch();
    return route.abort();
  });
  await album.click();
  await page.getByText("It isn’t clear whether t").waitFor();
  await page.unroute("**/api/v1/album/*/items");
  await album.click();
  await page.getByRole("toolbar", { includeHidden: true }).waitFor({ state: "detached" });
  await page.getByRole("tab", { name: "Albums" }).click();
  await cards(/^For the kitchen\s*5,000 photos/).waitFor();

  // Only the last step of an upload is done again.
  await cards(/^Summer at the lake/).click();
  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Add photos" }).click();
  await page.getByRole("menuitem", { name: "From this computer" }).click();
  await page.route("**/api/v1/album/*/items", (route) =>
    route.request().method() === "POST" ? route.fulfill({ status: 503 }) : route.continue(),
  );
  await (
    await choosing
  ).setFiles([{ name: "soup.png", mimeType: "image/png", buffer: Buffer.from("89504e470d0a1a0a", "hex") }]);
  const dialog = page.getByRole("dialog");
  await dialog.getByText("Uploaded, but not in the album").waitFor();
  await page.unroute("**/api/v1/album/*/items");
  const before = home.world.journal.entries.length;
  await dialog.getByRole("button", { name: "Try again" }).click();
  await dialog.getByText("Added", { exact: true }).waitFor();
  const written = home.world.journal.entries
    .slice(before)
    .filter(({ at, method, path }) => at === home.devices[0]!.sn && method === "POST" && !path.includes("/index/"));
  expect(written.map(({ path }) => path)).toEqual(["/api/v1/album/1/items"]);
  await dialog.getByRole("button", { name: "Done" }).click();
  await page.getByText("215 photos").waitFor();

  // In a browser each is saved by itself. The second one fails.
  const first = grid.locator("[data-timeline-index='1']");
  await first.hover();
  await first.getByRole("button", { name: "Select" }).click();
  await grid.locator("[data-timeline-index='2']").click();
  await grid.locator("[data-timeline-index='3']").click();
  // No button is cut, however many there are.
  await expect.poll(() => bar.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBeLessThan(2);
  const saved = page.waitForEvent("download");
  let count = 0;
  await page.route("**/api/v1/file/view?*", (route) => {
    // A film under the pointer plays from the same address.
    const isSaved = route.request().resourceType() === "fetch";
    return isSaved && ++count === 2 ? route.abort() : route.continue();
  });
  await bar.getByRole("button", { name: "Download" }).click();
  await saved;
  await page.getByText("1 of 3 were saved").waitFor();

  // An older device has no such bin; one that fails keeps its card.
  await page.getByRole("button", { name: "Back to the albums" }).click();
  const bin = cards(/^Recently deleted/);
  for (const [status, isThere] of [
    [503, 1],
    [404, 0],
  ] as const) {
    await page.route("**/api/v1/file/recycle/media?*", (route) =>
      route.fulfill({ status, json: { code: status, message: "no" } }),
    );
    const answered = page.waitForResponse("**/api/v1/file/recycle/media?*");
    await page.getByRole("tab", { name: "All" }).click();
    await page.getByRole("tab", { name: "Albums" }).click();
    await answered;
    await expect.poll(() => bin.count()).toBe(isThere);
  }
});
