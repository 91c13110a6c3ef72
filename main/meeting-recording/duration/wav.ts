import type { SoundReader } from "./probe.ts";

const MAX_RIFF_CHUNKS = 64;
const UNKNOWN = 0xffffffff;
const EXTENSIBLE = 0xfffe;
/** Plain samples, decimal ones, and two kinds of telephone sound: each second has as many bytes as the others. */
const CONSTANT_RATE_WAVE_FORMATS = new Set([1, 3, 6, 7]);

type Format = { tag: number; rate: number; byteRate: number; block: number };

/** Long files keep their sizes in a piece of their own, "ds64". */
export async function wavDurationMs(reader: SoundReader, sizesInDs64: boolean): Promise<number | undefined> {
  let format: Format | undefined;
  let longSize: number | undefined;
  let at = 12;
  for (let chunks = 0; chunks < MAX_RIFF_CHUNKS && at + 8 <= reader.size; chunks++) {
    const header = await reader.read(at, 8);
    if (header.length < 8) return undefined;
    const [name, size, body] = [header.toString("latin1", 0, 4), header.readUInt32LE(4), at + 8];
    if (name === "ds64" && sizesInDs64) {
      const sizes = await reader.read(body, 16);
      if (sizes.length < 16) return undefined;
      longSize = Number(sizes.readBigUInt64LE(8));
    } else if (name === "fmt ") {
      format = formatOf(await reader.read(body, Math.min(size, 40)));
      if (!format) return undefined;
    } else if (name === "data") {
      const available = reader.size - body;
      const declared = size === UNKNOWN && sizesInDs64 ? (longSize ?? available) : size;
      const isUsable = declared > 0 && declared !== UNKNOWN && declared <= available;
      return format && lengthOf(format, isUsable ? declared : available);
    }
    at = body + size + (size % 2);
  }
  return undefined;
}

function formatOf(body: Buffer): Format | undefined {
  if (body.length < 16) return undefined;
  const tag = body.readUInt16LE(0);
  return {
    tag: tag !== EXTENSIBLE ? tag : body.length >= 26 ? body.readUInt16LE(24) : 0,
    rate: body.readUInt32LE(4),
    byteRate: body.readUInt32LE(8),
    block: body.readUInt16LE(12),
  };
}

function lengthOf({ tag, rate, byteRate, block }: Format, bytes: number): number | undefined {
  if (!CONSTANT_RATE_WAVE_FORMATS.has(tag) || !rate || !block || byteRate !== rate * block) return undefined;
  return (Math.floor(bytes / block) / rate) * 1000;
}
