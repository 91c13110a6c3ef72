import { mkdir, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { pngOf } from "#sim/device/files/picture/png.ts";
import { restingPlace } from "#test/support/at-rest.ts";
import { signedInApplication } from "#test/support/signed-in-application.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

function picture(at: number): Buffer {
  const [width, height] = at % 3 === 0 ? [60, 90] : [120, 80];
  return pngOf({ width, height, rgb: Buffer.alloc(width * height * 3, at * 5 + 40) });
}

test("a window shows the pictures of a list large, and asks for no large one that flew by", async () => {
  const keep = temporaryFolder();
  const { home, page } = await signedInApplication({ keep });
  const sn = home.ready.devices[0]?.sn ?? "";
  const files = join(keep, "files", sn, "pictures");
  await mkdir(files, { recursive: true });
  const names = Array.from({ length: 40 }, (_, at) => `picture ${at}.png`);
  for (const [at, name] of names.entries()) await writeFile(join(files, name), picture(at));
  const opened = page.context().waitForEvent("page");
  await page.evaluate(
    ([deviceSn, names]) => {
      const items = names.map((filename) => ({ path: `/pictures/${filename}`, filename, file_type: 1, size: 900 }));
      const media = { mode: "media" as const, baseUrl: "http://device.invalid", deviceSn, initialIndex: 4 };
      const source = { sourceId: "list", hasMore: true, canDelete: true };
      // The list that has opened the window knows more than it has given it.
      const news = new BroadcastChannel("morvane_media_preview");
      const heard: unknown[] = [];
      Object.assign(globalThis, { heard });
      news.addEventListener("message", ({ data }: MessageEvent<{ type: string }>) => {
        heard.push(data.type);
        // The first time it is busy.
        if (data.type !== "need-more" || heard.indexOf(data.type) === heard.length - 1) return;
        // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
        news.postMessage({ type: "items-appended", deviceSn, sourceId: "list", items });
      });
      return globalThis.desktop?.previewWindow?.open?.({ ...media, ...source, items: items.slice(0, 38) });
    },
    [sn, names] as const,
  );
  const shown = await opened;
  const title = (name: string) => shown.getByRole("heading", { name, exact: true, level: 1 });
  const sharp = (name: string) => shown.locator(`img[alt="${name}"]`);
  await title("picture 4.png").waitFor();
  await sharp("picture 4.png").waitFor();
  const shape = async () => {
    const { width, height } = await restingPlace(sharp("picture 4.png"));
    return width / height;
  };
  await expect.poll(shape).toBeCloseTo(1.5, 1);

  await shown.evaluate(() => {
    const view = document.activeElement;
    for (let at = 0; at < 30; at++)
      view?.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowRight", bubbles: true }));
  });
  await title("picture 34.png").waitFor();
  await sharp("picture 34.png").waitFor();
  const large = () => {
    const asked = home.world.journal.entries.filter(({ query }) => query?.includes("size=1440"));
    return new Set(asked.map(({ query }) => Number(/picture\+(\d+)/.exec(query ?? "")?.[1])));
  };
  // Those beside it come ahead, so that the next step is sharp at once.
  await expect.poll(() => [33, 35].every((at) => large().has(at))).toBe(true);
  expect([...large()].filter((at) => ![3, 4, 5, 33, 34, 35].includes(at))).toEqual([]);
  expect(await shown.locator("[data-thumb]").count()).toBeLessThan(38);
  const goToEnd = async () => {
    await shown.keyboard.press("End");
    return title("picture 39.png").isVisible();
  };
  await expect.poll(goToEnd).toBe(true);
  await shown.locator("[data-thumb][data-idx='36']").click();
  await title("picture 36.png").waitFor();

  const box_ratio = [
    [0.3, 0.45],
    [0.7, 0.45],
    [0.7, 0.55],
    [0.3, 0.55],
  ];
  const data = { found: true, text: "", lines: [{ text: "Apple cake", box_ratio }], ocr_at: 5 };
  home.devices[0]?.fail("GET /api/v1/file/index/ocr-result", { status: 200, json: { code: 200, data } });
  await shown.getByRole("button", { name: "Select text" }).click();
  const words = shown.locator("[data-photo-text] span");
  await words.waitFor();
  await shown.getByRole("button", { name: "Zoom in" }).click();
  const { x, y, width, height } = await restingPlace(words);
  await shown.mouse.move(x + 2, y + height / 2);
  await shown.mouse.down();
  await shown.mouse.move(x + width - 1, y + height / 2, { steps: 5 });
  await shown.mouse.up();
  await expect.poll(() => shown.evaluate(() => String(getSelection()))).toBe("Apple cake");

  await shown.getByRole("button", { name: "Details" }).click();
  await shown.getByRole("button", { name: "Camera and lens" }).click();
  await shown.getByText("Lens", { exact: true }).waitFor();
  await shown.locator("header").getByRole("button", { name: "Delete" }).click();
  await shown.getByRole("button", { name: "Keep it" }).click();
  await title("picture 36.png").waitFor();
  await shown.locator("header").getByRole("button", { name: "Delete" }).click();
  await shown.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await title("picture 37.png").waitFor();
  await expect.poll(() => shown.getByRole("button", { name: "picture 36.png" }).count()).toBe(0);
  await expect
    .poll(() => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard))
    .toContain("deleted");

  // Both windows change the same pictures.
  const heart = shown.getByRole("button", { name: "Favourite" });
  await heart.click();
  await expect.poll(() => heart.getAttribute("aria-pressed")).toBe("true");
  await expect
    .poll(() => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard))
    .toContain("favorite-changed");
  await page.evaluate((deviceSn) => {
    const news = { type: "deleted", deviceSn, path: "/pictures/picture 37.png" };
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
    new BroadcastChannel("morvane_media_preview").postMessage(news);
  }, sn);
  await title("picture 38.png").waitFor();

  await shown.getByRole("button", { name: "Show in folder" }).click();
  await expect.poll(() => new URL(page.url()).hash).toContain("select=%2Fpictures%2Fpicture+38.png");
});

test("a film that is a list of addresses in truth asks none of them", async () => {
  const heard: string[] = [];
  const neighbour = createServer(({ url = "" }, response) => {
    heard.push(url);
    response.end();
  });
  await new Promise<void>((resolve) => neighbour.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void neighbour.close());
  const keep = temporaryFolder();
  const { home, page } = await signedInApplication({ keep });
  const sn = home.ready.devices[0]?.sn ?? "";
  const address = `http://127.0.0.1:${(neighbour.address() as AddressInfo).port}/restart`;
  const list = ["#EXTM3U", "#EXT-X-TARGETDURATION:4", "#EXTINF:4,", address, "#EXT-X-ENDLIST", ""];
  await writeFile(join(keep, "files", sn, "holiday.mp4"), list.join("\n"));
  const opened = page.context().waitForEvent("page");
  await page.evaluate((deviceSn) => {
    const items = [{ path: "/holiday.mp4", filename: "holiday.mp4", file_type: 2, size: 900 }];
    const media = { mode: "media" as const, baseUrl: "http://device.invalid", deviceSn, initialIndex: 0, items };
    return globalThis.desktop?.previewWindow?.open?.(media);
  }, sn);
  const shown = await opened;
  await shown.getByText("This kind of file can’t be shown here").waitFor();
  expect(heard).toEqual([]);
});
