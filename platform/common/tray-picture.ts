import { inflateSync } from "node:zlib";

/** Panels are light or dark and don't say which. This colour stands out on both. */
const COLOUR = [0x3b, 0x93, 0xad];
const RED_GREEN_BLUE_ALPHA = 6;
const HEAD = 8;

/** Width, height, and rows of alpha, red, green and blue. */
export type TrayPicture = [width: number, height: number, pixels: Buffer];

/** The tray's pictures are black shapes on nothing, for systems that colour them. */
export function trayPicture(png: Uint8Array): TrayPicture | undefined {
  const file = Buffer.from(png);
  const parts: Buffer[] = [];
  for (let at = HEAD; at + 12 <= file.length; at += 12 + file.readUInt32BE(at)) {
    const length = file.readUInt32BE(at);
    if (file.toString("latin1", at + 4, at + 8) === "IDAT") parts.push(file.subarray(at + 8, at + 8 + length));
  }
  const [width, height] = [file.readUInt32BE(16), file.readUInt32BE(20)];
  const rows = inflateSync(Buffer.concat(parts));
  const length = 1 + width * 4;
  // Ours are stored plainly, each row as it is.
  const isPlain = file[24] === 8 && file[25] === RED_GREEN_BLUE_ALPHA && rows.length === length * height;
  if (!isPlain || !Array.from({ length: height }, (_, y) => rows[y * length]).every((way) => way === 0))
    return undefined;
  const pixels = Buffer.alloc(width * height * 4);
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++, to += 4) pixels.set([rows[y * length + 4 + x * 4] ?? 0, ...COLOUR], to);
  }
  return [width, height, pixels];
}
