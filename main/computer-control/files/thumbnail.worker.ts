/**
 * Draws small pictures of files that may want to do harm, in a process of its own: what breaks or hangs here takes
 * nothing along. It gets bytes and answers a JPEG, and knows no paths.
 */
import sharp, { type Sharp } from "sharp";
import { decodeBitmap } from "./bitmap.ts";
import type { DrawnPart } from "./thumbnail-process.ts";

const MOST_PIXELS = 40_000_000;
const QUALITY = 85;
const LIMITS = { limitInputPixels: MOST_PIXELS, sequentialRead: true, failOn: "error", pages: 1 } as const;

type Asked = { id: number; bytes: Uint8Array; edge: number; part?: DrawnPart };

sharp.cache(false);
sharp.concurrency(1);

process.on("message", ({ id, bytes, edge, part }: Asked) => {
  void (part ? drawPart(bytes, part) : draw(bytes, edge)).then(
    (jpeg) => process.send?.({ id, jpeg }),
    () => process.send?.({ id }),
  );
});
process.on("disconnect", () => process.exit());

async function draw(bytes: Uint8Array, edge: number): Promise<Uint8Array> {
  const picture = await open(bytes);
  return picture
    .resize({ width: edge, height: edge, fit: "inside", withoutEnlargement: true })
    .flatten({ background: "#fff" })
    .jpeg({ quality: QUALITY })
    .toBuffer();
}

async function drawPart(bytes: Uint8Array, { from, to }: DrawnPart): Promise<Uint8Array> {
  const { x: left, y: top, width, height } = from;
  const picture = sharp(bytes, LIMITS).extract({ left, top, width, height });
  return picture
    .resize({ ...to, fit: "fill" })
    .jpeg({ quality: QUALITY })
    .toBuffer();
}

async function open(bytes: Uint8Array): Promise<Sharp> {
  const raw = decodeBitmap(bytes, MOST_PIXELS);
  if (raw) return sharp(raw.data, { raw: { width: raw.width, height: raw.height, channels: 4 } });
  const picture = sharp(bytes, LIMITS);
  const { compression } = await picture.metadata();
  return compression === "hevc" ? openHeic(bytes) : picture.autoOrient();
}

/** What phones write. It comes turned as it should be. */
async function openHeic(bytes: Uint8Array): Promise<Sharp> {
  const { default: heif } = await import("libheif-js/wasm-bundle.js");
  const [image] = new heif.HeifDecoder().decode(bytes);
  if (!image) throw new Error("no picture");
  const [width, height] = [image.get_width(), image.get_height()];
  if (width * height > MOST_PIXELS) throw new Error("too large");
  const data = new Uint8ClampedArray(width * height * 4);
  await new Promise<void>((resolve, reject) => {
    image.display({ data, width, height }, (result) => (result ? resolve() : reject(new Error("damaged"))));
  });
  return sharp(data, { raw: { width, height, channels: 4 } });
}
