import { readFileSync } from "node:fs";
import { join } from "node:path";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { Frame } from "#shared/diagnostics/page-report.ts";

const MOST_READ = 24;

/**
 * Knows which places of a stack are the application's own. A script or a function can be called like anything, also like
 * somebody's letter; only names that stand in the program itself can't be anybody's.
 */
export function ownFrames(folders: () => readonly string[]): (frames: readonly Frame[]) => Frame[] {
  const texts = new BoundedMap<string, string>(MOST_READ);
  const textOf = (file: string): string | undefined => {
    for (const folder of folders()) {
      const path = join(folder, file);
      const known = texts.get(path);
      if (known !== undefined) return known;
      try {
        const text = readFileSync(path, "utf8");
        texts.set(path, text);
        return text;
      } catch {
        // It may lie in another folder, or be no file of ours.
      }
    }
    return undefined;
  };
  return (frames) =>
    frames.flatMap((frame) => {
      if (frame.file.startsWith("node:")) return [frame];
      const text = textOf(frame.file);
      if (text === undefined) return [];
      const { function: name, ...place } = frame;
      return [name?.split(".").every((part) => text.includes(part)) ? frame : place];
    });
}
