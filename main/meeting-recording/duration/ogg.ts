import type { SoundReader } from "./probe.ts";

const OGG_TAIL_BYTES = 131_072;
const HEADER = 27;

export function readOggPage(buffer: Buffer, position: number) {
  if (buffer.toString("latin1", position, position + 4) !== "OggS" || position + HEADER > buffer.length)
    return undefined;
  const segments = buffer[position + 26] ?? 0;
  const data = position + HEADER + segments;
  if (data > buffer.length || buffer[position + 4] !== 0) return undefined;
  return {
    granule: buffer.readBigInt64LE(position + 6),
    serial: buffer.readUInt32LE(position + 14),
    data,
    firstSegment: segments ? (buffer[position + HEADER] ?? 0) : 0,
  };
}

export async function oggDurationMs(reader: SoundReader, head: Buffer): Promise<number | undefined> {
  const first = readOggPage(head, 0);
  const stream = first && streamOf(head.subarray(first.data, first.data + first.firstSegment));
  if (!stream?.rate) return undefined;
  const tail = await reader.read(Math.max(0, reader.size - OGG_TAIL_BYTES), OGG_TAIL_BYTES);
  for (let at = tail.lastIndexOf("OggS"); at >= 0; at = at > 0 ? tail.lastIndexOf("OggS", at - 1) : -1) {
    const page = readOggPage(tail, at);
    // Other streams and pages without an end of their own say nothing.
    if (page?.serial !== first?.serial || !page || page.granule < 0n) continue;
    const samples = Number(page.granule) - stream.preSkip;
    return samples > 0 ? (samples / stream.rate) * 1000 : undefined;
  }
  return undefined;
}

function streamOf(packet: Buffer): { rate: number; preSkip: number } | undefined {
  if (packet.length >= 12 && packet.toString("latin1", 0, 8) === "OpusHead") {
    return { rate: 48_000, preSkip: packet.readUInt16LE(10) };
  }
  if (packet.length >= 16 && packet[0] === 1 && packet.toString("latin1", 1, 7) === "vorbis") {
    return { rate: packet.readUInt32LE(12), preSkip: 0 };
  }
  return undefined;
}
