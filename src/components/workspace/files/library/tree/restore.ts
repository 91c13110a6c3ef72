import { isNotFound } from "#src/services/device-files/file-errors.ts";
import { canReadRoot, type Consents, findRootForPath, type TreeRoot } from "#src/services/device-files/roots.ts";
import { revokeExternalSessionConsents } from "#src/services/device-files/consents.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type ContextLibraryPreferences, MOST_EXPANDED } from "#src/stores/context-library/preferences.ts";
import { ancestorsOf, rootSelection, type TreeSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";
import { withinTime } from "#shared/within-time.ts";
import { normalizeTaskPath } from "#src/utils/device-files/paths.ts";

/** The folders that may be open again; `extra` comes first and is never cut. */
export function filterExpanded(
  paths: readonly string[],
  roots: readonly TreeRoot[],
  consented: Consents,
  extra: readonly string[] = [],
): string[] {
  const usable = paths.filter((path) => {
    const root = findRootForPath(roots, path);
    return root !== undefined && canReadRoot(root, consented);
  });
  return [...new Set([...extra, ...usable])].slice(0, MOST_EXPANDED);
}

type RestoreInput = {
  roots: readonly TreeRoot[];
  consented: Consents;
  persisted: Pick<ContextLibraryPreferences, "selectedPath" | "expandedPaths">;
  fallbackRoot: TreeRoot | undefined;
  client: Pick<LocalServerClient, "getFileDetail"> | null;
  timeoutMs?: number;
};
export type RestoredTree = { selection: TreeSelection | null; expanded: string[]; fellBack: boolean };

/**
 * What was open and chosen the last time. Of a file that has gone, the nearest folder above it is chosen. A device that
 * doesn't answer in time has lost nothing: its file stays chosen. Never rejects.
 */
export async function restoreTreeState(input: RestoreInput): Promise<RestoredTree> {
  const { roots, consented, persisted, fallbackRoot, client, timeoutMs = 5000 } = input;
  const { selectedPath, expandedPaths } = persisted;
  const root = selectedPath ? findRootForPath(roots, selectedPath) : undefined;
  if (!selectedPath || !root || !canReadRoot(root, consented)) {
    const selection = fallbackRoot ? rootSelection(fallbackRoot) : null;
    const extra = fallbackRoot ? [fallbackRoot.path] : [];
    return { selection, expanded: filterExpanded(expandedPaths, roots, consented, extra), fellBack: !!selectedPath };
  }
  const selection = await nearest(selectedPath, root, input, Date.now() + timeoutMs, client);
  const above = ancestorsOf(selection.path, root.path).slice(0, -1);
  return {
    selection,
    expanded: filterExpanded(expandedPaths, roots, consented, above),
    fellBack: normalizeTaskPath(selection.path) !== normalizeTaskPath(selectedPath),
  };
}

async function nearest(
  wanted: string,
  root: TreeRoot,
  { persisted }: RestoreInput,
  deadline: number,
  client: RestoreInput["client"],
): Promise<TreeSelection> {
  const way = ancestorsOf(wanted, root.path).slice(1).toReversed();
  for (const path of way) {
    const unread = { path, isDir: path !== wanted || persisted.expandedPaths.includes(path), rootKey: root.key };
    if (!client) return { ...unread, item: null };
    try {
      const left = Math.max(0, deadline - Date.now());
      const detail = await withinTime(left, client.getFileDetail(path), () => new Error("too late"));
      return { ...unread, isDir: detail.is_dir, item: null };
    } catch (error) {
      if (!isNotFound(error)) return { ...unread, item: null };
    }
  }
  return rootSelection(root);
}

/** Nobody watches the disks now, so one that is swapped meanwhile gets nothing that belonged to the other. */
export function forgetExternalMediaState(deviceSn: string | null): void {
  const { roots, removeSubtree } = useContextTreeStore.getState();
  for (const { path } of roots.filter(({ kind }) => kind === "external")) {
    useFileClipboardStore.getState().dropItemsUnder(path);
    removeSubtree(path);
  }
  revokeExternalSessionConsents(deviceSn ?? "none");
}
