import type { NasFileItem } from "#shared/device-files.ts";
import { joinDevicePath } from "#src/utils/device-files/paths.ts";

/**
 * Where these will lie in a folder that holds others: "Roof (1).txt" beside "Roof.txt". What was there before is never
 * among them, so nobody takes it for what has come.
 */
export function placesOfPasted(items: readonly NasFileItem[], folder: string, there: Iterable<string>): string[] {
  const taken = new Set(there);
  return items.map(({ filename }) => {
    const dot = filename.lastIndexOf(".");
    const end = dot > 0 ? dot : filename.length;
    let path = joinDevicePath(folder, filename);
    for (let at = 1; taken.has(path); at++)
      path = joinDevicePath(folder, `${filename.slice(0, end)} (${at})${filename.slice(end)}`);
    taken.add(path);
    return path;
  });
}
