import { expect, test } from "vitest";
import { mapTemplates } from "#sim/map-tiles.ts";
import { componentPage, openProfile } from "../support/pages.ts";
import { restingPlace } from "../support/at-rest.ts";
import { readPng } from "../support/read-png.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { openPhotos } from "./open-photos.ts";

const TILES = /^\/sim\/map\/(gaode|google)\//;

test("no map service hears anything before the user agrees; bubbles stand on their places and open all their photos", async () => {
  const { page, grid, home } = await openPhotos(3000);
  const asked = () => home.world.journal.entries.filter(({ path }) => TILES.test(path));
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: typeof name === "string" });
  await page.getByRole("tab", { name: "Albums" }).click();
  await button(/^Map/).click();
  const question = page.getByRole("dialog", { name: "Show your photos on a map?" });
  await question.getByRole("button", { name: "Not now" }).click();
  await button(/^Map/).click();
  await question.waitFor();
  expect(asked()).toEqual([]);
  await question.getByRole("button", { name: "Show the map" }).click();
  const map = page.getByRole("region", { name: "Map" });
  const bubbles = map.getByRole("button", { name: /photos?$/ });
  await expect.poll(() => bubbles.count()).toBeGreaterThan(2);
  await expect.poll(() => asked().length).toBeGreaterThan(0);

  // Over the date line the bubbles come along.
  const counts = async () => (await bubbles.allTextContents()).toSorted();
  const before = await counts();
  const box = await restingPlace(map);
  const middle = { x: box.x + box.width / 2, y: box.y + 60 };
  for (let turn = 0; turn < 3; turn++) {
    await page.mouse.move(middle.x + 300, middle.y);
    await page.mouse.down();
    await page.mouse.move(middle.x - 300, middle.y, { steps: 5 });
    await page.waitForTimeout(60);
    await page.mouse.up();
  }
  await expect.poll(() => bubbles.count()).toBeGreaterThan(0);
  // It rolls on for a while, and each bubble may be joined with another.
  let last = "";
  const standsStill = async () => last === (last = await map.innerHTML());
  await expect.poll(standsStill, { interval: 500 }).toBe(true);
  expect(before.length).toBeGreaterThan(0);

  // All that a bubble counts is on its page, and the way back leads to where one was.
  const bubble = bubbles.first();
  const amount = /([\d,]+)/.exec((await bubble.textContent()) ?? "")?.[0] ?? "";
  await bubble.focus();
  await page.keyboard.press("Enter");
  await page.getByText(`${amount} photos`).waitFor();
  await grid.locator("[data-timeline-index='0'] img").waitFor();
  await button("Back to the map").click();
  await map.getByRole("button", { name: `${amount} photos` }).waitFor();

  // The same by countries and cities; each place has as many pictures as its card says.
  await button("Places").click();
  const cards = page.locator("section").getByRole("button", { name: /[\d,]+ photos?$/ });
  const city = cards.nth(1);
  const [, name = "", count = ""] = /^(.*?)([\d,]+) photos?$/.exec((await city.textContent()) ?? "") ?? [];
  await city.click();
  await page.getByRole("heading", { name: new RegExp(`^${name}`) }).waitFor();
  await page.getByText(new RegExp(`^${count} photos?$`)).waitFor();
  await grid.locator("[data-timeline-index='0'] img").waitFor();
});

test("where one map service gives nothing the other takes over, once; without both, places still work", async () => {
  const { page, home } = await openPhotos(1000);
  const sources = () =>
    new Set(
      home.world.journal.entries.flatMap(({ path, method }) => (method === "GET" ? (TILES.exec(path)?.[1] ?? []) : [])),
    );
  const open = async () => {
    await page.getByRole("tab", { name: "Albums" }).click();
    await page.getByRole("button", { name: /^Map/ }).click();
  };
  await page.route("**/sim/map/google/**", (route) => route.abort());
  await open();
  await page.getByRole("button", { name: "Show the map" }).click();
  await expect.poll(() => [...sources()]).toEqual(["gaode"]);
  const bubbles = page.getByRole("region", { name: "Map" }).getByRole("button", { name: /photos?$/ });
  await bubbles.first().waitFor();

  await page.route("**/sim/map/**", (route) => route.abort());
  await page.reload();
  await open();
  // Nothing of it lies below the buttons.
  const reason = await restingPlace(page.getByText("The map can’t be shown right now"));
  const places = await restingPlace(page.getByRole("button", { name: "Places", exact: true }));
  expect(reason.x).toBeGreaterThan(places.x + places.width);
  await bubbles.first().press("Enter");
  await page.getByRole("heading", { level: 2 }).first().waitFor();
  await page.locator("[data-timeline-index='0'] img").waitFor();
});

const CORNERS = { Shanghai: { lat: 31.1774276, lng: 121.5272106 }, Paris: { lat: 48.8584, lng: 2.2945 } };

test("a photo of a known corner points at it on both maps, however near one is", async () => {
  const home = await homeForTest();
  const page = await (await openProfile({ viewport: { width: 500, height: 400 } })).newPage();
  const templates = mapTemplates({ CN: home.clouds.CN.url, Global: home.clouds.Global.url });
  const sources = { gaode: { coordSystem: "gcj02", maxZoom: 18 }, google: { coordSystem: "wgs84", maxZoom: 20 } };
  const missed: string[] = [];
  for (const name of ["gaode", "google"] as const)
    for (const [corner, place] of Object.entries(CORNERS))
      for (const zoom of [8, 11, 14, 17]) {
        const source = { ...sources[name], urlTemplate: templates[name], subdomains: [], minZoom: 0 };
        const hash = encodeURIComponent(JSON.stringify({ source, ...place, zoom }));
        await page.goto("about:blank");
        await page.goto(`${componentPage("test/photos/map-page.tsx")}#${hash}`);
        const bubble = page.getByRole("button", { name: "1 pictures" });
        const box = await restingPlace(bubble);
        // Tiles are there when they are drawn, which takes them a moment more than to load.
        const areDrawn = () =>
          page
            .locator(".leaflet-tile")
            .evaluateAll((tiles) => tiles.length > 0 && tiles.every((tile) => getComputedStyle(tile).opacity === "1"));
        await expect.poll(areDrawn).toBe(true);
        await bubble.evaluate((element) => element.remove());
        const { data, width } = readPng(await page.screenshot({ animations: "disabled" }));
        const [x, y] = [Math.round(box.x + 40), Math.round(box.y + 87)];
        const isRed = (left: number, top: number) => {
          const [red = 0, green = 0] = data.subarray((top * width + left) * 4);
          return red - green > 60;
        };
        // The arms of the cross, and nothing between them.
        const isOnIt = [-9, 9].every((by) => isRed(x + by, y) && isRed(x, y + by)) && !isRed(x + 9, y + 9);
        if (!isOnIt) missed.push(`${name} ${corner} ${zoom}`);
      }
  expect(missed).toEqual([]);
});
