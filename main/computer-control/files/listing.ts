import { readdir, realpath, stat } from "node:fs/promises";
import type { PlatformPath } from "node:path";
import { within } from "#shared/readers.ts";
import { isWithin } from "../../files/is-within.ts";
import { Refusal } from "../answers.ts";
import { openChecked, stillThere } from "./checked-file.ts";

const PAGE = 200;
const readLimit = within(1, 500);

export type ListedEntry = {
  name: string;
  kind: "file" | "directory" | "other";
  size?: number;
  modified_at_ms?: number;
};

/** One page of a folder, by name. `cursor` is the last name that is known already. */
export async function listFolder(
  root: string,
  target: string,
  { cursor, limit }: Record<string, unknown>,
  rules: PlatformPath,
): Promise<{ entries: ListedEntry[]; next_cursor?: string }> {
  if (cursor !== undefined && typeof cursor !== "string") throw new Refusal("pc_file_invalid_cursor", "invalid cursor");
  const names = await namesIn(target);
  const left = names.toSorted(byCode).filter((name) => cursor === undefined || byCode(name, cursor) > 0);
  const page = left.slice(0, readLimit(limit) ?? PAGE);
  const entries = await Promise.all(page.map((name) => entryOf(root, rules.join(target, name), name, rules)));
  const last = page.at(-1);
  return { entries, ...(left.length > page.length && last !== undefined && { next_cursor: last }) };
}

/** The same order on every computer and in every language, or a cursor would lead astray. */
const byCode = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

async function namesIn(target: string): Promise<string[]> {
  const { handle, found } = await openChecked(target);
  try {
    if (!found.isDirectory()) throw new Refusal("pc_file_not_directory", "the path is no directory");
    // The folder that is open, whatever stands at its path by now.
    const names = await readdir(process.platform === "linux" ? `/proc/self/fd/${handle.fd}` : target);
    await stillThere(target, handle, found);
    return names;
  } finally {
    await handle.close();
  }
}

/** Of what lies elsewhere only the name of the link is told. */
async function entryOf(root: string, path: string, name: string, rules: PlatformPath): Promise<ListedEntry> {
  try {
    const real = await realpath(path);
    if (!isWithin(root, real, rules)) return { name, kind: "other" };
    const found = await stat(real);
    const modified_at_ms = Math.round(found.mtimeMs);
    if (found.isDirectory()) return { name, kind: "directory", modified_at_ms };
    return found.isFile() ? { name, kind: "file", size: found.size, modified_at_ms } : { name, kind: "other" };
  } catch {
    return { name, kind: "other" };
  }
}
