import { open } from "node:fs/promises";

const HEAD = 44;
/** Of what the application records. Others are near enough. */
const BYTES_PER_SECOND = 8000;

/** How many seconds a sound file has. */
export async function lengthOfSound(path: string): Promise<number> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const head = Buffer.alloc(HEAD);
    await file.read(head, 0, HEAD, 0);
    const isWave = head.toString("latin1", 0, 4) === "RIFF";
    return Math.max(1, Math.round(size / ((isWave && head.readUInt32LE(28)) || BYTES_PER_SECOND)));
  } finally {
    await file.close();
  }
}
