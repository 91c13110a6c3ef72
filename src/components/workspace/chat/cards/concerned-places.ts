import { namesTo } from "#src/utils/device-files/paths.ts";

const foldersOf = (path: string): string[] => namesTo(path, /[\\/]/);

/** What reaches furthest comes first, whatever somebody has put before it. */
export const widestFirst = (paths: readonly string[]): string[] =>
  paths.toSorted((one, other) => foldersOf(one).length - foldersOf(other).length);

/** Only from the top on is it known what lies within what. There a backslash is a letter like any other. */
const isWhole = (path: string): boolean => path.startsWith("/") && !path.includes("\\");

/** The places that are opened with all that lies within them. What lies within another one of them says nothing new. */
export function widestPlaces(paths: readonly string[]): string[] {
  const open = new Set<string>();
  return widestFirst(paths).filter((path) => {
    if (!isWhole(path)) return true;
    const folders = foldersOf(path);
    const isWithin =
      folders.some((_, depth) => open.has(folders.slice(0, depth).join("/"))) || open.has(folders.join("/"));
    if (!isWithin) open.add(folders.join("/"));
    return !isWithin;
  });
}
