import { create } from "zustand";
import type { SameNamePolicy } from "#shared/device-files.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { isNotFound } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { joinDevicePath, nameOnDevice } from "#src/utils/device-files/paths.ts";

type Request = { id: number; names: readonly string[]; answer: (policy: SameNamePolicy | null) => void };

type FileConflictChooser = {
  /** The open questions, oldest first. Only the first one is shown. */
  requests: readonly Request[];
  /** Null when the user wants nothing of it. */
  ask: (names: readonly string[]) => Promise<SameNamePolicy | null>;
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
  ask: (names) =>
    dialogs === 0
      ? Promise.resolve(null)
      : new Promise((answer) => set(({ requests }) => ({ requests: [...requests, { id: ++lastId, names, answer }] }))),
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

export type Incoming = { name: string; isDirectory?: boolean | undefined };

/**
 * Finds the names that are taken in the folder, and asks about these once. The answer has a policy for each entry, for
 * "overwrite" holds for nothing that the question didn't show: a name that is taken meanwhile, the second of two entries
 * with one name, or a file where a folder stands keeps both. Null when the user wants nothing of it. `free` gets the names
 * that nothing had.
 */
export async function resolveFileConflictPolicy(
  client: Pick<LocalServerClient, "getFileDetail">,
  targetDir: string,
  incoming: readonly Incoming[],
  free = new Set<string>(),
): Promise<SameNamePolicy[] | null> {
  const entries = incoming.map(({ name, isDirectory = false }) => ({ name: nameOnDevice(name), isDirectory }));
  const there = new Map<string, "file" | "folder" | "free">();
  const repeated = new Set<number>();
  const taken = new Set<string>();
  const names = [...new Set(entries.map(({ name }) => name))];
  // Hundreds of files would keep the user waiting for their question.
  await severalAtOnce(names, LOOKS_AT_ONCE, async (name) => {
    const found = await client.getFileDetail(joinDevicePath(targetDir, name)).catch((error: unknown) => {
      if (!isNotFound(error)) throw error;
    });
    there.set(name, found ? (found.is_dir ? "folder" : "file") : "free");
  });
  const seen = new Set<string>();
  for (const [at, { name }] of entries.entries()) {
    if (seen.has(name)) repeated.add(at);
    if (seen.has(name) || there.get(name) !== "free") taken.add(name);
    else free.add(name);
    seen.add(name);
  }
  if (taken.size === 0) return entries.map(() => "keep_both");
  const answer = await useFileConflictChooserStore.getState().ask([...taken]);
  if (answer === null) return null;
  return entries.map(({ name, isDirectory }, at) => {
    const found = there.get(name);
    if (answer === "skip") return repeated.has(at) || found !== "free" ? "skip" : "keep_both";
    const isSameKind = found === (isDirectory ? "folder" : "file");
    return answer === "overwrite" && isSameKind && !repeated.has(at) ? "overwrite" : "keep_both";
  });
}
