import { useRef, useState } from "react";
import { useOptionalConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/content.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { migrateSelection } from "#src/stores/context-library/selection.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useFileClipboardStore } from "#src/stores/device-files/clipboard.ts";
import { notifyFileOpError, renameEntry } from "#src/stores/device-files/file-operations.ts";
import { dirnameTaskPath, pathName } from "#src/utils/device-files/paths.ts";
import { confirmRenameExtensionChange } from "./confirm-extension-change.ts";
import { confirmInUse } from "./confirm-in-use.ts";
import type { RenameState } from "../library/tree/rename-input.tsx";

type RenameInput = {
  client: LocalServerClient | null;
  onMutated: (dirs: readonly string[], isWhole?: boolean) => void;
  onRenamed?: (oldPath: string, newPath: string) => void;
};

/** Changes the name of an entry in its place. A name that can't be had is told, and the field stays open. */
export function useRename({ client, onMutated, onRenamed }: RenameInput) {
  const confirm = useOptionalConfirm();
  const [state, setState] = useState<RenameState | null>(null);
  const busy = useRef(new Set<string>());

  /** Another field may be open when the device answers. It stays as it is. */
  const change = (path: string, changes: Partial<RenameState> | null) =>
    setState((now) => (now?.path === path ? changes && { ...now, ...changes } : now));
  const commit = async () => {
    if (!state || !client || busy.current.has(state.path)) return;
    const { path, isDir } = state;
    const [oldName, name] = [pathName(path), state.value.trim()];
    // A name may begin with a blank, and stays as it is unless it is changed.
    if (name === "" || name === oldName || state.value === oldName) return setState(null);
    busy.current.add(path);
    change(path, { busy: true, error: null });
    try {
      if (!(await confirmRenameExtensionChange(confirm, oldName, name, isDir))) return change(path, null);
      if (!(await confirmInUse(confirm, client.deviceSn, [path], "rename"))) return change(path, null);
      const newPath = await renameEntry(client, path, name);
      moveFocus(path, newPath);
      onRenamed?.(path, newPath);
      change(path, null);
      onMutated([dirnameTaskPath(path)]);
    } catch (error) {
      const fallback = t("content:files.renameFailed");
      change(path, { busy: false, error: humanizeFileError(error, fallback) });
      notifyFileOpError(error, fallback);
      onMutated([dirnameTaskPath(path)], false);
    } finally {
      busy.current.delete(path);
    }
  };
  const fieldOf = (path: string, isDir: boolean) => ({ path, value: pathName(path), isDir, busy: false, error: null });
  return {
    start: (path: string, isDir: boolean) => setState(fieldOf(path, isDir)),
    /**
     * For what has come by itself: it takes no name away that is being written. One that was refused may stand in a folder
     * that the user has left since.
     */
    offer: (path: string, isDir: boolean) =>
      setState((now) => (now && !now.busy && now.error === null ? now : fieldOf(path, isDir))),
    field: state && {
      ...state,
      onChange: (value: string) => setState((now) => now && { ...now, value, error: null }),
      onCommit: () => void commit(),
      onCancel: () => setState(null),
    },
  };
}

/** The tree follows what was renamed: the file that is shown stays so under its new name. */
function moveFocus(path: string, newPath: string): void {
  const { selected, removeSubtree, select } = useContextTreeStore.getState();
  const next = migrateSelection(selected, path, newPath);
  removeSubtree(path);
  useFileClipboardStore.getState().dropItemsUnder(path);
  if (next) select(next);
}
