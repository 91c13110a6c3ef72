import type { DragEvent } from "react";
import { resolvePathAccess } from "#src/services/device-files/roots.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { dirnameTaskPath } from "#src/utils/device-files/paths.ts";
import { groupOfRow } from "../../operations/group.ts";
import type { useContextItemActions } from "../../operations/use-item-actions.ts";
import { dragItemsToNasItems, isContextTreeDrag, readContextTreeDrag, writeContextTreeDrag } from "../tree/drag.ts";
import type { NodeRow } from "../tree/rows.ts";
import type { useUploads } from "./use-uploads.ts";

type DragInput = {
  deviceSn: string | null;
  actions: ReturnType<typeof useContextItemActions>;
  uploads: ReturnType<typeof useUploads>;
};

/** Dragging entries to another folder, and files of this computer into the tree. */
export function useTreeDrag({ deviceSn, actions, uploads }: DragInput) {
  return {
    start(row: NodeRow, { dataTransfer }: DragEvent) {
      if (deviceSn) writeContextTreeDrag(dataTransfer, deviceSn, groupOfRow(row));
    },
    targetOf(row: NodeRow, { dataTransfer }: DragEvent): string | undefined {
      const isOurs = isContextTreeDrag(dataTransfer);
      if (!isOurs && !dataTransfer.types.includes("Files")) return undefined;
      const folder = row.isDir ? row.path : dirnameTaskPath(row.path);
      const { roots, consented } = useContextTreeStore.getState();
      if (resolvePathAccess(roots, folder, consented).readOnly) return undefined;
      dataTransfer.dropEffect = isOurs ? "move" : "copy";
      return folder;
    },
    drop(folder: string, { dataTransfer }: DragEvent) {
      const dragged = readContextTreeDrag(dataTransfer, deviceSn);
      if (dragged) void actions.move(dragItemsToNasItems(dragged.items), folder);
      else if (!isContextTreeDrag(dataTransfer)) uploads.drop(folder, dataTransfer);
    },
  };
}
