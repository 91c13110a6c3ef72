/** Pictures of old Windows programs, which the library for pictures doesn't read. Undefined for anything else. */
export function decodeBitmap(
  bytes: Uint8Array,
  mostPixels: number,
): { data: Uint8Array; width: number; height: number } | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes.length < 54 || view.getUint16(0) !== 0x424d) return undefined;
  const from = view.getUint32(10, true);
  const header = view.getUint32(14, true);
  const width = view.getInt32(18, true);
  const signedHeight = view.getInt32(22, true);
  const height = Math.abs(signedHeight);
  const bits = view.getUint16(28, true);
  const compression = view.getUint32(30, true);
  const isPlain = compression === 0 || (compression === 3 && bits === 32);
  if (width <= 0 || height === 0 || width * height > mostPixels || !isPlain || ![8, 24, 32].includes(bits))
    throw new Error("a bitmap that isn't read here");
  const row = Math.ceil((width * bits) / 32) * 4;
  if (from + row * height > bytes.length) throw new Error("a bitmap without its end");
  const palette = 14 + header;
  const data = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++) {
    const line = from + row * (signedHeight > 0 ? height - 1 - y : y);
    for (let x = 0; x < width; x++) {
      const at = bits === 8 ? palette + bytes[line + x]! * 4 : line + x * (bits / 8);
      const to = (y * width + x) * 4;
      data[to] = bytes[at + 2]!;
      data[to + 1] = bytes[at + 1]!;
      data[to + 2] = bytes[at]!;
      data[to + 3] = 255;
    }
  }
  return { data, width, height };
}
