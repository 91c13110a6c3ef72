import { readdir, readFile } from "node:fs/promises";
import { join, relative } from "node:path";

/** The files below a folder that hold one of the words, as text of one or of two bytes a letter. */
export async function filesWith(folder: string, words: readonly string[]): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const found = await Promise.all(
    entries
      .filter((entry) => entry.isFile())
      .map(async ({ parentPath, name }) => {
        const path = join(parentPath, name);
        const content = await readFile(path);
        const held = words.filter((word) => content.includes(word) || content.includes(Buffer.from(word, "utf16le")));
        return held.length > 0 ? [`${relative(folder, path)}: ${held.join(", ")}`] : [];
      }),
  );
  return found.flat().toSorted();
}
