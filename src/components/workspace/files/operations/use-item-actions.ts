import { useState } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import { useOptionalConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import { findRootForPath, resolveGroupAccess, resolvePathAccess } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { migrateSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";
import { runDeleteWithPolicy } from "#src/stores/device-files/deletion.ts";
import {
  type ClipboardOutcome,
  dropInto,
  pasteClipboardInto,
  runClipboardOp,
} from "#src/stores/device-files/file-operations.ts";
import { dirnameTaskPath, withinAny } from "#src/utils/device-files/paths.ts";
import { confirmInUse } from "./confirm-in-use.ts";
import { downloadItems } from "./download.ts";
import { refuseClosedDisk, useIsOnClosedDisk } from "../use-disks.ts";
import { useRename } from "./use-rename.ts";

type ActionsInput = {
  client: LocalServerClient | null;
  /** Whether the disks of these paths are still those that are shown. */
  ensureFresh: (path: string) => Promise<boolean>;
  /** Not all of it was done when `isWhole` is false. */
  onMutated: (dirs: readonly string[], isWhole?: boolean) => void;
  onRenamed: (oldPath: string, newPath: string) => void;
  /** These were deleted, or lie elsewhere now. */
  onGone?: (paths: readonly string[]) => void;
};

const tree = () => useContextTreeStore.getState();
const access = (path: string) => resolvePathAccess(tree().roots, path, tree().consented);
const accessTo = (items: readonly NasFileItem[]) =>
  resolveGroupAccess(
    tree().roots,
    items.map(({ path }) => path),
    tree().consented,
  );
const tellReadOnly = () => void notify.error(t("error:file.readOnly"));
const clipboard = () => useFileClipboardStore.getState();
const cutItems = () => {
  const { clipboard: held } = clipboard();
  return held?.mode === "move" ? held.items : [];
};
const foldersOf = (items: readonly NasFileItem[]) => [...new Set(items.map(({ path }) => dirnameTaskPath(path)))];

/** What can be done with entries of the library. Every end of it has the folders looked at again that it has touched. */
export function useContextItemActions({ client, ensureFresh, onMutated, onRenamed, onGone }: ActionsInput) {
  const confirm = useOptionalConfirm();
  const rename = useRename({ client, onMutated, onRenamed });
  const [details, setDetails] = useState<NasFileItem | null>(null);
  if (useIsOnClosedDisk(details?.path)) setDetails(null);

  const leave = (paths: readonly string[]) => {
    forget(paths);
    onGone?.(paths);
  };
  /** `leaving` are those that wouldn't be in their places any more. */
  const bring = async (
    targetDir: string,
    leaving: readonly NasFileItem[],
    work: (to: LocalServerClient) => Promise<ClipboardOutcome>,
  ) => {
    if (!client) return;
    if (access(targetDir).readOnly) return tellReadOnly();
    const paths = leaving.map(({ path }) => path);
    if (!(await confirmInUse(confirm, client.deviceSn, paths, "move"))) return;
    const outcome = await work(client);
    if (outcome.kind !== "done") return;
    const moved = outcome.mode === "move" ? outcome.paths : [];
    if (outcome.isWhole && moved.length > 0) leave(moved);
    onMutated([targetDir, ...new Set(moved.map(dirnameTaskPath))], outcome.isWhole);
  };
  const put = (items: readonly NasFileItem[], mode: "copy" | "move", targetDir: string) =>
    bring(targetDir, mode === "move" ? items : [], (to) => runClipboardOp(to, { mode, items }, targetDir));

  /** Of a disk that was swapped or never opened nothing is pasted. */
  const canReadSources = async (): Promise<boolean> => {
    const paths = clipboard().clipboard?.items.map(({ path }) => path) ?? [];
    const disks = new Map(paths.map((path) => [findRootForPath(tree().roots, path)?.key, path]));
    try {
      const checks = await Promise.all([...disks.values()].map(ensureFresh));
      const isLost = (path: string) => !access(path).readable;
      if (checks.every(Boolean) && !paths.some(isLost)) return true;
      clipboard().dropItems(({ path }) => isLost(path));
      notify.error(t("content:contextLibrary.external.pasteSourceUnreadable"));
    } catch (cause) {
      notify.error(t("content:contextLibrary.external.verifyFailed"), { cause });
    }
    return false;
  };

  return {
    rename,
    details,
    closeDetails: () => setDetails(null),
    openDetails: (item: NasFileItem) => {
      if (!refuseClosedDisk(item.path)) setDetails(item);
    },
    readOnlyFor: (path: string) => access(path).readOnly,
    accessTo,
    download: (items: readonly NasFileItem[]) => {
      if (client && !items.some(({ path }) => refuseClosedDisk(path))) void downloadItems(client, items);
    },
    copy: (items: readonly NasFileItem[]) => clipboard().setClipboard({ mode: "copy", items }),
    cut: (items: readonly NasFileItem[]) => clipboard().setClipboard({ mode: "move", items }),
    move: (items: readonly NasFileItem[], targetDir: string) => put(items, "move", targetDir),
    copyTo: (items: readonly NasFileItem[], targetDir: string) => put(items, "copy", targetDir),
    /** From where nothing can be taken away it is copied. */
    drop: (items: readonly NasFileItem[], targetDir: string) =>
      bring(targetDir, items, (to) => dropInto(to, items, targetDir)),
    paste: (targetDir: string) =>
      bring(targetDir, cutItems(), async (to) =>
        (await canReadSources()) ? pasteClipboardInto(to, targetDir) : { kind: "noop" },
      ),
    duplicate: async (items: readonly NasFileItem[]) => {
      for (const folder of foldersOf(items))
        await put(
          items.filter(({ path }) => dirnameTaskPath(path) === folder),
          "copy",
          folder,
        );
    },
    duplicateToMine: async (items: readonly NasFileItem[]) => {
      const mine = tree().roots.find(({ kind }) => kind === "user");
      if (mine) await put(items, "copy", mine.path);
    },
    requestDelete: (items: readonly NasFileItem[]) => {
      if (!client) return;
      if (!accessTo(items).canDelete) return tellReadOnly();
      const [only] = items;
      runDeleteWithPolicy(
        client,
        items.map(({ path }) => path),
        {
          ...(items.length === 1 && { displayName: only?.filename }),
          onSettled: (outcome, paths) => {
            const isWhole = outcome.status === "success" && outcome.result.skipped_files === 0;
            if (isWhole) leave(paths);
            // Stopped half-way, some have gone all the same.
            onMutated([...foldersOf(items), ...items.filter(({ is_dir }) => is_dir).map(({ path }) => path)], isWhole);
          },
        },
      );
    },
  };
}

/** The tree forgets what has gone. Who looked at it finds himself in the folder that held it. */
function forget(paths: readonly string[]): void {
  const { selected, removeSubtree, select } = tree();
  let next = selected;
  for (const path of paths) next = migrateSelection(next, path, null) ?? next;
  removeSubtree(paths);
  const isGone = withinAny(paths);
  clipboard().dropItems(({ path }) => isGone(path));
  if (next && next !== selected) select(next);
  if (tree().checkboxes && tree().selection.size === 0) tree().clearChecked();
}
