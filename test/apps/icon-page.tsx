import { normalizeAppIconImage } from "#src/services/apps/icon-image.ts";

/** For `icon.test.ts`: pictures as a user might choose them, and what becomes of them. */
async function pictureOf(width: number, height: number, type: string, isNoise: boolean): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("no canvas");
  context.fillStyle = "#ff0000";
  context.fillRect(0, 0, width, height);
  context.fillStyle = "#0000ff";
  context.fillRect((width - height) / 2, 0, height, height);
  if (isNoise) {
    const pixels = context.getImageData(0, 0, width, height);
    for (let at = 0; at < pixels.data.length; at += 65_536)
      crypto.getRandomValues(pixels.data.subarray(at, Math.min(at + 65_536, pixels.data.length)));
    context.putImageData(pixels, 0, 0);
  }
  return canvas.convertToBlob({ type });
}

async function iconOf(file: Blob): Promise<{ length: number; size: number; middle: number[]; corner: number[] }> {
  const icon = await normalizeAppIconImage(file);
  const image = new Image();
  image.src = icon;
  await image.decode();
  const context = new OffscreenCanvas(256, 256).getContext("2d");
  context?.drawImage(image, 0, 0);
  const at = (x: number, y: number) => [...(context?.getImageData(x, y, 1, 1).data ?? [])];
  return { length: icon.length, size: image.naturalWidth, middle: at(128, 128), corner: at(2, 2) };
}

const icons = { pictureOf, iconOf, failureOf: (file: Blob) => normalizeAppIconImage(file).then(() => "", String) };
Object.assign(globalThis, { icons });

declare global {
  var icons: {
    pictureOf: typeof pictureOf;
    iconOf: typeof iconOf;
    failureOf: (file: Blob) => Promise<string>;
  };
}
