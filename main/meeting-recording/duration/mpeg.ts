const SAMPLE_RATES = [44_100, 48_000, 32_000];
/** In thousands, by layer, for the full sampling rates and for the lower ones. */
const FULL: Record<number, number[]> = {
  1: [32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448],
  2: [32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384],
  3: [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
};
const LOW_1 = [32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256];
const LOW_2 = [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160];
const MONO = 3;

type Frame = { version: number; layer: number; rate: number; samples: number; length: number; isMono: boolean };

export function readMpegFrame(buffer: Buffer, position: number): Frame | undefined {
  if (position + 4 > buffer.length) return undefined;
  const [sync, kind, rates, channels] = buffer.subarray(position, position + 4) as unknown as [
    number,
    number,
    number,
    number,
  ];
  if (sync !== 0xff || (kind & 0xe0) !== 0xe0) return undefined;
  const versionBits = (kind >> 3) & 3;
  const layer = 4 - ((kind >> 1) & 3);
  const bitrateIndex = rates >> 4;
  const fullRate = SAMPLE_RATES[(rates >> 2) & 3];
  if (versionBits === 1 || layer === 4 || bitrateIndex === 0 || bitrateIndex === 15 || !fullRate) return undefined;
  // The standards are 1, 2 and, between them, 2.5.
  const version = versionBits === 3 ? 1 : versionBits === 2 ? 2 : 2.5;
  const rate = fullRate / (version === 1 ? 1 : version === 2 ? 2 : 4);
  const bitrates = version === 1 ? FULL[layer] : layer === 1 ? LOW_1 : LOW_2;
  const bitrate = (bitrates?.[bitrateIndex - 1] ?? 0) * 1000;
  const padding = (rates >> 1) & 1;
  const samples = layer === 1 ? 384 : layer === 3 && version !== 1 ? 576 : 1152;
  const length =
    layer === 1
      ? (Math.floor((12 * bitrate) / rate) + padding) * 4
      : Math.floor(((samples / 8) * bitrate) / rate) + padding;
  return { version, layer, rate, samples, length, isMono: channels >> 6 === MONO };
}

/** Encoders that vary their rate count the frames in the first one. */
export function mpegFrameCount(
  buffer: Buffer,
  position: number,
  { version, layer, isMono }: Frame,
): number | undefined {
  if (layer === 3) {
    const aside = version === 1 ? (isMono ? 17 : 32) : isMono ? 9 : 17;
    const at = position + 4 + aside;
    if (at + 12 <= buffer.length && ["Xing", "Info"].includes(buffer.toString("latin1", at, at + 4))) {
      return buffer.readUInt32BE(at + 4) & 1 ? buffer.readUInt32BE(at + 8) : undefined;
    }
  }
  const at = position + 4 + 32;
  const isThere = at + 18 <= buffer.length && buffer.toString("latin1", at, at + 4) === "VBRI";
  return isThere ? buffer.readUInt32BE(at + 14) : undefined;
}

/** A file of constant rate doesn't tell its length, and isn't measured by its size: that may have anything behind it. */
export function mp3DurationMs(head: Buffer): number | undefined {
  for (let at = head.indexOf(0xff); at >= 0; at = head.indexOf(0xff, at + 1)) {
    const frame = readMpegFrame(head, at);
    if (!frame) continue;
    const count = mpegFrameCount(head, at, frame);
    if (count !== undefined) return count ? ((count * frame.samples) / frame.rate) * 1000 : undefined;
    const next = readMpegFrame(head, at + frame.length);
    const isSound = next?.version === frame.version && next.layer === frame.layer && next.rate === frame.rate;
    if (isSound) return undefined;
  }
  return undefined;
}
