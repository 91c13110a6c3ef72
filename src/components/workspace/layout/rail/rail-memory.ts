import { useLayoutEffect } from "react";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** The rail comes back as the user left it. A narrow window shows it only while it is needed, and remembers nothing. */
export function useRailMemory(isWide: boolean): void {
  useLayoutEffect(() => {
    const { setRailExpanded } = useWorkspaceStore.getState();
    setRailExpanded(isWide && storage.getObject(STORAGE_KEYS.workspaceRailCollapsed) !== true);
    if (!isWide) return;
    return useWorkspaceStore.subscribe((now, before) => {
      if (now.railExpanded === before.railExpanded) return;
      storage.keep(STORAGE_KEYS.workspaceRailCollapsed, !now.railExpanded);
    });
  }, [isWide]);
}
