const STREAM_INFO = 0;
const LEAST_HEAD = 42;

export function flacDurationMs(head: Buffer): number | undefined {
  if (head.length < LEAST_HEAD || ((head[4] ?? 0) & 0x7f) !== STREAM_INFO || head.readUIntBE(5, 3) < 34)
    return undefined;
  // 20 bits of rate, 8 of channels and depth, 36 of samples.
  const rate = head.readUIntBE(18, 3) >> 4;
  const samples = ((head[21] ?? 0) & 0x0f) * 2 ** 32 + head.readUInt32BE(22);
  return rate && samples ? (samples / rate) * 1000 : undefined;
}
