/** Some programs on Windows print UTF-16 without saying so. */
export function isUniformUtf16le(buffer: Buffer): boolean {
  if (buffer.length < 4 || buffer.length % 2 === 1) return false;
  const zeros = [0, 0];
  for (const [at, byte] of buffer.entries()) if (byte === 0) zeros[at % 2]!++;
  const [even = 0, odd = 0] = zeros;
  return odd >= 4 && odd > 4 * even && buffer.subarray(-32).includes(0);
}

export const decodeCliOutput = (buffer: Buffer): string =>
  isUniformUtf16le(buffer) ? buffer.toString("utf16le") : buffer.toString("utf8");
