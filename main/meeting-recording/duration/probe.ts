import { open } from "node:fs/promises";
import { flacDurationMs } from "./flac.ts";
import { matroskaDurationMs } from "./matroska.ts";
import { mp4DurationMs } from "./mp4.ts";
import { mp3DurationMs } from "./mpeg.ts";
import { oggDurationMs } from "./ogg.ts";
import { wavDurationMs } from "./wav.ts";

/** Reads up to `length` bytes at a place; fewer at the end of the file. */
export type SoundReader = { size: number; read: (position: number, length: number) => Promise<Buffer> };

const HEAD_BYTES = 65_536;
const MAX_ID3_TAGS = 8;
const ID3_HEADER = 10;
const EBML = 0x1a45dfa3;

/**
 * How long a sound file says that it is, from a few small pieces of it. Damaged and cut files, and those that don't say,
 * have no duration and are no error.
 */
export async function probeAudioDurationMs(path: string): Promise<number | undefined> {
  const file = await open(path, "r");
  try {
    const { size } = await file.stat();
    const read = async (position: number, length: number) => {
      const buffer = Buffer.alloc(Math.max(0, Math.min(length, size - position)));
      const { bytesRead } = await file.read(buffer, 0, buffer.length, position);
      return buffer.subarray(0, bytesRead);
    };
    const duration = Math.round((await durationMs({ size, read })) ?? 0);
    return Number.isSafeInteger(duration) && duration > 0 ? duration : undefined;
  } finally {
    await file.close();
  }
}

export async function durationMs(reader: SoundReader): Promise<number | undefined> {
  const head = await reader.read(0, HEAD_BYTES);
  if (head.length < 12) return undefined;
  const begin = head.toString("latin1", 0, 4);
  if (head.toString("latin1", 8, 12) === "WAVE" && ["RIFF", "RF64", "BW64"].includes(begin)) {
    return wavDurationMs(reader, begin !== "RIFF");
  }
  if (begin === "OggS") return oggDurationMs(reader, head);
  if (head.readUInt32BE(0) === EBML) return matroskaDurationMs(head);
  if (head.toString("latin1", 4, 8) === "ftyp") return mp4DurationMs(reader);

  const start = await behindTags(reader, head);
  const sound = start ? await reader.read(start, HEAD_BYTES) : head;
  return sound.toString("latin1", 0, 4) === "fLaC" ? flacDurationMs(sound) : mp3DurationMs(sound);
}

/** Titles and pictures may stand before the sound. */
async function behindTags(reader: SoundReader, head: Buffer): Promise<number> {
  let start = 0;
  for (let tags = 0; tags < MAX_ID3_TAGS; tags++) {
    const tag = start ? await reader.read(start, ID3_HEADER) : head;
    if (tag.length < ID3_HEADER || tag.toString("latin1", 0, 3) !== "ID3") break;
    const size = [6, 7, 8, 9].reduce((sum, at) => (sum << 7) | ((tag[at] ?? 0) & 0x7f), 0);
    const hasFooter = ((tag[5] ?? 0) & 0x10) !== 0;
    start += ID3_HEADER + size + (hasFooter ? ID3_HEADER : 0);
  }
  return start;
}
