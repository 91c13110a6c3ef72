import { readFile, stat } from "node:fs/promises";
import { BoundedMap } from "#shared/bounded-map.ts";
import { InTurn } from "#shared/in-turn.ts";
import { pngOf } from "./png.ts";
import { smallJpeg } from "./small-jpeg.ts";

const LEAST = 200_000;
const made = new BoundedMap<string, Buffer | undefined>(200);
const line = new InTurn();

/** A large photo as small as it is asked for, roughly; undefined when it may as well be sent as it is. */
export async function thumbnailOf(path: string, longestSide: number): Promise<Buffer | undefined> {
  const { size, mtimeMs } = await stat(path);
  if (size < LEAST || !/\.jpe?g$/i.test(path)) return undefined;
  const key = JSON.stringify([path, mtimeMs, longestSide]);
  // One after the other, so that a chat goes on meanwhile.
  return line.run("", async () => {
    if (!made.has(key)) {
      const pixels = await readFile(path)
        .then((bytes) => smallJpeg(bytes, longestSide))
        .catch(() => undefined);
      made.set(key, pixels && pngOf(pixels));
    }
    return made.get(key);
  });
}
