import type { SourceGroup, VersionChange } from "./versions.ts";

/** Under which folder the files of a group stand. What is in none of these is for the device alone. */
const ROOTS: Readonly<Record<string, string>> = { source: "", config: "", logs: "logs", exports: "data/exports" };
const HIDDEN: ReadonlySet<string> = new Set(["data", "install"]);
export const LIVE_LOG = "app.log";

export type SourceTreeFile = { path: string; group: string; groupPath: string; size: number };

/** All files of an app that people can read, as one tree. */
export function mergeIntoSourceTree(groups: readonly SourceGroup[]): { files: SourceTreeFile[]; truncated: boolean } {
  const shown = groups.filter(({ key }) => !HIDDEN.has(key));
  return {
    truncated: shown.some(({ truncated }) => truncated),
    files: shown.flatMap(({ key, files }) => {
      const root = ROOTS[key] ?? key;
      return files.map(({ path, size }) => ({
        path: root ? `${root}/${path}` : path,
        group: key,
        groupPath: path,
        size,
      }));
    }),
  };
}

type VersionFile = SourceGroup["files"][number];

const KINDS = ["added", "modified", "removed"] as const;
const byName = new Intl.Collator().compare;

/** What changed between two lists of files. Without hashes only another size tells, which is told as `approximate`. */
export function diffVersionFiles(
  files: readonly VersionFile[],
  previousFiles: readonly VersionFile[],
): { changes: VersionChange[]; approximate: boolean } {
  const before = new Map(previousFiles.map((file) => [file.path, file]));
  const now = new Set(files.map(({ path }) => path));
  let approximate = false;
  const changes: VersionChange[] = previousFiles
    .filter(({ path }) => !now.has(path))
    .map(({ path, size }) => ({ path, kind: "removed", size }));
  for (const { path, size, hash } of files) {
    const old = before.get(path);
    const isTold = old?.hash !== undefined && hash !== undefined;
    if (!old) changes.push({ path, kind: "added", size });
    else if (isTold ? old.hash !== hash : old.size !== size) changes.push({ path, kind: "modified", size });
    if (old && !isTold) approximate = true;
  }
  const ordered = changes.toSorted((a, b) => KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind) || byName(a.path, b.path));
  return { changes: ordered, approximate };
}

export type TreeNode = { name: string; path: string; children: TreeNode[]; file?: SourceTreeFile };

/** Folders first, each level in its order. A file and a folder of one name stand side by side. */
export function buildFileTree(files: readonly SourceTreeFile[]): TreeNode[] {
  const top: TreeNode[] = [];
  const folders = new Map<string, TreeNode[]>([["", top]]);
  const levelOf = (segments: readonly string[]): TreeNode[] => {
    const path = segments.join("/");
    const known = folders.get(path);
    if (known) return known;
    const children: TreeNode[] = [];
    folders.set(path, children);
    levelOf(segments.slice(0, -1)).push({ name: segments.at(-1)!, path, children });
    return children;
  };
  for (const file of files) {
    const segments = file.path.split("/").filter(Boolean);
    const name = segments.at(-1);
    if (name !== undefined) levelOf(segments.slice(0, -1)).push({ name, path: segments.join("/"), children: [], file });
  }
  for (const level of folders.values())
    level.sort((a, b) => Number(a.file !== undefined) - Number(b.file !== undefined) || byName(a.name, b.name));
  return top;
}

export type DiffLine = { kind: "meta" | "hunk" | "add" | "remove" | "context"; text: string };

const HUNK = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/;

/** A patch by its lines. Within a hunk the first character alone decides: a removed "-- x" reads "--- x". */
export function parseUnifiedDiff(patch: string): DiffLine[] {
  const lines = patch.split("\n");
  if (lines.at(-1) === "") lines.pop();
  let [old, added] = [0, 0];
  return lines.map((text): DiffLine => {
    if (old > 0 || added > 0) {
      const sign = text[0];
      if (sign === "\\") return { kind: "meta", text };
      if (sign !== "+") old--;
      if (sign !== "-") added--;
      return { kind: sign === "+" ? "add" : sign === "-" ? "remove" : "context", text };
    }
    const hunk = HUNK.exec(text);
    if (!hunk) return { kind: text.startsWith("@@") ? "hunk" : "meta", text };
    [old, added] = [Number(hunk[1] ?? 1), Number(hunk[2] ?? 1)];
    return { kind: "hunk", text };
  });
}
