import type { Page } from "playwright-core";

declare const showList: () => void;

const STEPS = 90;

/** Throws the list through its messages and answers how long, in milliseconds, some part of the view was empty. */
export async function flingThrough(page: Page): Promise<number> {
  await page.reload();
  await page.waitForFunction(() => "showList" in globalThis);
  await page.evaluate(() => showList());
  await page.waitForTimeout(300);
  const devtools = await page.context().newCDPSession(page);
  const frames: { data: string; at: number }[] = [];
  devtools.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
    frames.push({ data, at: metadata.timestamp ?? 0 });
    void devtools.send("Page.screencastFrameAck", { sessionId });
  });
  await devtools.send("Page.startScreencast", { format: "png", maxWidth: 225, maxHeight: 200 });
  await page.mouse.move(400, 400);
  for (let step = 0; step < STEPS; step++) await page.mouse.wheel(0, -4000);
  await page.waitForTimeout(100);
  await devtools.send("Page.stopScreencast");
  const stripe = await page.evaluate(() => document.querySelector(".row")!.getBoundingClientRect().left + 12);
  const isBlank = await page.evaluate(emptyOnes, { pictures: frames.map(({ data }) => data), stripe });
  return frames.reduce((sum, { at }, number) => {
    const next = frames[number + 1];
    return sum + (isBlank[number] && next ? (next.at - at) * 1000 : 0);
  }, 0);
}

/** Every row has a red stripe at its left edge. */
async function emptyOnes({ pictures, stripe }: { pictures: string[]; stripe: number }): Promise<boolean[]> {
  const canvas = new OffscreenCanvas(1, 1);
  const context = canvas.getContext("2d", { willReadFrequently: true })!;
  const isEmpty = async (picture: string) => {
    const bytes = Uint8Array.from(atob(picture), (character) => character.charCodeAt(0));
    const image = await createImageBitmap(new Blob([bytes]));
    Object.assign(canvas, { width: image.width, height: image.height });
    context.drawImage(image, 0, 0);
    const x = Math.round(stripe * (image.width / innerWidth));
    const { data } = context.getImageData(x, 2, 1, image.height - 6);
    return data.some((value, at) => at % 4 === 1 && value > 128);
  };
  return Promise.all(pictures.map(isEmpty));
}
