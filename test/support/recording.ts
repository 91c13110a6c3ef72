import { randomBytes } from "node:crypto";

export const SECONDS = 120;
const BYTES_PER_SECOND = 176_400;

/** A recording that any browser plays: two minutes of noise, 21 MB. */
export function recording(): Buffer {
  const sound = randomBytes(SECONDS * BYTES_PER_SECOND);
  const head = Buffer.alloc(44);
  head.write("RIFF", 0, "latin1");
  head.writeUInt32LE(36 + sound.length, 4);
  head.write("WAVEfmt ", 8, "latin1");
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(2, 22);
  head.writeUInt32LE(BYTES_PER_SECOND / 4, 24);
  head.writeUInt32LE(BYTES_PER_SECOND, 28);
  head.writeUInt16LE(4, 32);
  head.writeUInt16LE(16, 34);
  head.write("data", 36, "latin1");
  head.writeUInt32LE(sound.length, 40);
  return Buffer.concat([head, sound]);
}
