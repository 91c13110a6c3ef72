import { lstat, mkdir, rmdir } from "node:fs/promises";
import { dirname } from "node:path";

/** The book of folders that downloads have made here. */
export type FolderBook = {
  /** On the disk when this returns. */
  note: (paths: readonly string[]) => void;
  isNoted: (path: string) => boolean;
};

export const isThere = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  );

/** Makes a folder below `root`, with those between. They are noted first, so that a cancel finds them after a crash, too. */
export async function makeFolder(root: string, path: string, { note, isNoted }: FolderBook): Promise<void> {
  const missing: string[] = [];
  const shared: string[] = [];
  for (let at = path; at !== root; at = dirname(at))
    if (!(await isThere(at))) missing.push(at);
    // What another download has made goes with the last one that is cancelled.
    else if (isNoted(at)) shared.push(at);
    else break;
  if (missing.length + shared.length) note([...missing, ...shared]);
  // One by one: where `root` itself has gone, nothing may be made.
  for (const at of missing.toReversed())
    await mkdir(at).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== "EEXIST") throw error;
    });
}

/** Removes those in which nothing lies. */
export async function removeEmptyFolders(paths: readonly string[]): Promise<void> {
  const deepestFirst = paths.toSorted((one, other) => other.length - one.length);
  for (const path of deepestFirst) await rmdir(path).catch(() => {});
}
