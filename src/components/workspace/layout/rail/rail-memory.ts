import { useLayoutEffect } from "react";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** The rail comes back as the user left it. */
export function useRailMemory(): void {
  useLayoutEffect(() => {
    const { railExpanded, setRailExpanded } = useWorkspaceStore.getState();
    const wasExpanded = storage.getObject(STORAGE_KEYS.workspaceRailCollapsed) !== true;
    if (wasExpanded !== railExpanded) setRailExpanded(wasExpanded);
    return useWorkspaceStore.subscribe((now, before) => {
      if (now.railExpanded === before.railExpanded) return;
      storage.setObject(STORAGE_KEYS.workspaceRailCollapsed, !now.railExpanded);
    });
  }, []);
}
