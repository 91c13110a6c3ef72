import { inflateSync } from "node:zlib";

export type Picture = { width: number; height: number; data: Uint8Array };

const paeth = (left: number, above: number, corner: number) => {
  const guess = left + above - corner;
  const [a, b, c] = [Math.abs(guess - left), Math.abs(guess - above), Math.abs(guess - corner)];
  return a <= b && a <= c ? left : b <= c ? above : corner;
};

/** The pixels of a screenshot, four bytes each. */
export function readPng(bytes: Buffer): Picture {
  const [width, height, colours] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20), bytes[25]];
  const step = colours === 6 ? 4 : 3;
  const parts: Buffer[] = [];
  for (let at = 8; at < bytes.length; at += 12 + bytes.readUInt32BE(at))
    if (bytes.toString("latin1", at + 4, at + 8) === "IDAT")
      parts.push(bytes.subarray(at + 8, at + 8 + bytes.readUInt32BE(at)));
  const raw = inflateSync(Buffer.concat(parts));
  const line = width * step;
  const data = new Uint8Array(width * height * 4).fill(255);
  let before = new Uint8Array(line);
  for (let y = 0; y < height; y += 1) {
    const filter = raw[y * (line + 1)];
    const row = new Uint8Array(raw.subarray(y * (line + 1) + 1, (y + 1) * (line + 1)));
    for (let x = 0; x < line; x += 1) {
      const left = row[x - step] ?? 0;
      const above = before[x] ?? 0;
      const guess = [0, left, above, (left + above) >> 1, paeth(left, above, before[x - step] ?? 0)][filter ?? 0] ?? 0;
      row[x] = (row[x] ?? 0) + guess;
    }
    for (let x = 0; x < width; x += 1) data.set(row.subarray(x * step, x * step + step), (y * width + x) * 4);
    before = row;
  }
  return { width, height, data };
}
