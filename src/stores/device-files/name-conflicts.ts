import { create } from "zustand";
import type { SameNamePolicy } from "#shared/device-files.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { isNotFound } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { joinDevicePath, nameOnDevice, pathName } from "#src/utils/device-files/paths.ts";
import { whileAsked } from "./preparing.ts";

type Request = {
  id: number;
  names: readonly string[];
  /** Those of them that are folders on both sides, and would be joined. */
  folders: ReadonlySet<string>;
  answer: (policy: SameNamePolicy | null) => void;
};

type FileConflictChooser = {
  /** The open questions, oldest first. Only the first one is shown. */
  requests: readonly Request[];
  /** Null when the user wants nothing of it. */
  ask: (names: readonly string[], folders?: ReadonlySet<string>) => Promise<SameNamePolicy | null>;
  settle: (id: number, answer: SameNamePolicy | null) => void;
  cancelAll: () => void;
  /** A dialog shows the questions until the result is called. Without any they are answered with null at once. */
  attach: () => () => void;
};

let lastId = 0;
let dialogs = 0;

/** Asks what becomes of files whose names are taken. */
export const useFileConflictChooserStore = create<FileConflictChooser>((set, get) => ({
  requests: [],
  ask: (names, folders = new Set()) =>
    dialogs === 0
      ? Promise.resolve(null)
      : new Promise((answer) =>
          set(({ requests }) => ({ requests: [...requests, { id: ++lastId, names, folders, answer }] })),
        ),
  settle: (id, answer) => {
    const settled = get().requests.find((request) => request.id === id);
    set(({ requests }) => ({ requests: requests.filter((request) => request !== settled) }));
    settled?.answer(answer);
  },
  cancelAll: () => {
    const { requests } = get();
    set({ requests: [] });
    for (const { answer } of requests) answer(null);
  },
  attach: () => {
    dialogs++;
    return () => {
      if (--dialogs === 0) get().cancelAll();
    };
  },
}));

const LOOKS_AT_ONCE = 6;
const PAGE = 500;

export type Incoming = { name: string; isDirectory?: boolean | undefined };
type Client = Pick<LocalServerClient, "getFileDetail" | "getFileList">;
type There = Map<string, "file" | "folder">;

const unlessMissing = (error: unknown): undefined => {
  if (!isNotFound(error)) throw error;
};

/** What lies in a folder, unless its list takes more than so many requests. */
async function listed(client: Client, dir: string, most: number): Promise<There | undefined> {
  const there: There = new Map();
  const read = async (index: number) => {
    const page = await client.getFileList(dir, { index, size: PAGE, skipStat: true }).catch(unlessMissing);
    for (const { path, is_dir } of page?.content ?? []) there.set(pathName(path), is_dir ? "folder" : "file");
    return page?.total ?? 0;
  };
  const total = await read(1);
  const pages = Math.ceil(total / PAGE);
  // A device may have shorter pages than it was asked for.
  if (pages > most || there.size < Math.min(total, PAGE)) return undefined;
  const others = Array.from({ length: Math.max(pages - 1, 0) }, (_, at) => at + 2);
  await severalAtOnce(others, LOOKS_AT_ONCE, read);
  return there;
}

/** Which of the names are taken in the folder. */
async function lookFor(client: Client, dir: string, names: readonly string[]): Promise<There> {
  // One by one, thousands of files would keep the user waiting for minutes.
  const all = names.length > LOOKS_AT_ONCE ? await listed(client, dir, names.length) : undefined;
  if (all) return all;
  const there: There = new Map();
  await severalAtOnce(names, LOOKS_AT_ONCE, async (name) => {
    const found = await client.getFileDetail(joinDevicePath(dir, name)).catch(unlessMissing);
    if (found) there.set(name, found.is_dir ? "folder" : "file");
  });
  return there;
}

/**
 * Finds the names that are taken in the folder, and asks about these once. The answer has a policy for each entry, for
 * "overwrite" holds for nothing that the question didn't show: a name that is taken meanwhile, the second of two entries
 * with one name, or a file where a folder stands keeps both. What is left out has none; a folder that is there already gets
 * "skip" for the files in it. Null when the user wants nothing of it. `free` gets the names that nothing had.
 */
export async function resolveFileConflictPolicy(
  client: Client,
  targetDir: string,
  incoming: readonly Incoming[],
  free = new Set<string>(),
): Promise<(SameNamePolicy | undefined)[] | null> {
  const entries = incoming.map(({ name, isDirectory = false }) => ({ name: nameOnDevice(name), isDirectory }));
  const repeated = new Set<number>();
  const taken = new Set<string>();
  const there = await lookFor(client, targetDir, [...new Set(entries.map(({ name }) => name))]);
  const seen = new Set<string>();
  for (const [at, { name }] of entries.entries()) {
    if (seen.has(name)) repeated.add(at);
    if (seen.has(name) || there.has(name)) taken.add(name);
    else free.add(name);
    seen.add(name);
  }
  if (taken.size === 0) return entries.map(() => "keep_both");
  const joined = entries.filter(({ name, isDirectory }) => isDirectory && there.get(name) === "folder");
  const folders = new Set(joined.map(({ name }) => name));
  const answer = await whileAsked(useFileConflictChooserStore.getState().ask([...taken], folders));
  if (answer === null) return null;
  return entries.map(({ name, isDirectory }, at) => {
    const found = there.get(name);
    const isSameKind = found === (isDirectory ? "folder" : "file");
    if (answer === "skip" && isDirectory && isSameKind) return "skip";
    if (answer === "skip") return repeated.has(at) || found ? undefined : "keep_both";
    return answer === "overwrite" && isSameKind && !repeated.has(at) ? "overwrite" : "keep_both";
  });
}
