import systemRules, { type PlatformPath } from "node:path";

/** Whether a path leads to a folder or into it. A name in there may begin with two dots, too. */
export function isWithin(folder: string, path: string, rules: PlatformPath = systemRules): boolean {
  const way = rules.relative(folder, path);
  return way !== ".." && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way);
}

/** The same without the folder itself. */
export const isBelow = (folder: string, path: string): boolean =>
  systemRules.relative(folder, path) !== "" && isWithin(folder, path);
