import type { SoundReader } from "./probe.ts";

const MAX_BOXES = 256;
const HEADER = 8;

/** The visitor answers true to go no further. */
type Visit = (kind: string, body: number, end: number) => boolean | Promise<boolean>;

export async function readMp4Boxes(reader: SoundReader, start: number, end: number, visit: Visit): Promise<void> {
  let at = start;
  for (let boxes = 0; boxes < MAX_BOXES && at + HEADER <= end; boxes++) {
    const header = await reader.read(at, HEADER * 2);
    if (header.length < HEADER) return;
    const short = header.readUInt32BE(0);
    const isLong = short === 1;
    if (isLong && header.length < HEADER * 2) return;
    const size = isLong ? Number(header.readBigUInt64BE(HEADER)) : short || end - at;
    const begin = isLong ? HEADER * 2 : HEADER;
    if (size < begin) return;
    const boxEnd = Math.min(at + size, end);
    if (await visit(header.toString("latin1", 4, 8), at + begin, boxEnd)) return;
    at = boxEnd;
  }
}

export async function mp4DurationMs(reader: SoundReader): Promise<number | undefined> {
  let movie: { start: number; end: number } | undefined;
  await readMp4Boxes(reader, 0, reader.size, (kind, start, end) => {
    if (kind === "moov") movie = { start, end };
    return movie !== undefined;
  });
  if (!movie) return undefined;
  let header: Buffer | undefined;
  let isFragmented = false;
  await readMp4Boxes(reader, movie.start, movie.end, async (kind, start, end) => {
    if (kind === "mvhd") header ??= await reader.read(start, Math.min(32, end - start));
    // What comes in pieces isn't counted in the header.
    isFragmented ||= kind === "mvex";
    return false;
  });
  return isFragmented || !header ? undefined : movieLength(header);
}

function movieLength(header: Buffer): number | undefined {
  const isLong = header[0] === 1;
  if (header.length < (isLong ? 32 : 20)) return undefined;
  const scale = header.readUInt32BE(isLong ? 20 : 12);
  const duration = isLong ? header.readBigUInt64BE(24) : BigInt(header.readUInt32BE(16));
  const unknown = isLong ? 0xffff_ffff_ffff_ffffn : 0xffff_ffffn;
  return scale && duration && duration !== unknown ? (Number(duration) / scale) * 1000 : undefined;
}
