import { useEffect, useRef, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import {
  createContextLibraryPreferencesWriter,
  readContextLibraryPreferences,
  MOST_EXPANDED,
} from "#src/stores/context-library/preferences.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { restoreTreeState } from "./tree/restore.ts";

type MemoryInput = {
  deviceSn: string | null;
  client: LocalServerClient | null;
  roots: readonly TreeRoot[];
  fallbackRoot: TreeRoot | undefined;
  isSettled: boolean;
  /** An address says what is to be shown, so that nothing is taken from memory. */
  isLed: boolean;
};

/** The device that this page has shown last. */
let shown: string | null = null;

/** The tree itself remembers what it has shown since the page was loaded. */
function wasShownBefore(deviceSn: string | null): boolean {
  const { nodes, selected, deviceSn: known } = useContextTreeStore.getState();
  return snMatches(shown, deviceSn) && snMatches(known, deviceSn) && selected !== null && nodes.size > 0;
}

/** Folders and choice are as they were when the device's library was last open. True once they are there. */
export function useTreeMemory({ deviceSn, client, roots, fallbackRoot, isSettled, isLed }: MemoryInput): boolean {
  const [isRestored, setRestored] = useState(() => wasShownBefore(deviceSn));
  const hasBegun = useRef(isRestored);
  useEffect(() => {
    if (hasBegun.current || !isSettled || !client || deviceSn === null || roots.length === 0) return;
    hasBegun.current = true;
    shown = deviceSn;
    const { consented } = useContextTreeStore.getState();
    const persisted = readContextLibraryPreferences(deviceSn);
    const input = { roots, consented, persisted, fallbackRoot };
    const restore = async () => {
      // What was open shows at once. Whether the chosen file is still there is found out meanwhile.
      const first = await restoreTreeState({ ...input, client: null });
      const { hydrate, revealPath } = useContextTreeStore.getState();
      hydrate({ expanded: first.expanded, selected: first.selection });
      const mark = useContextTreeStore.getState().selected;
      if (!isLed) {
        const found = await restoreTreeState({ ...input, client });
        const hasMoved = useContextTreeStore.getState().selected !== mark;
        if (!hasMoved && found.selection && found.fellBack) revealPath(found.selection);
        else if (!hasMoved && found.selection && found.selection.isDir !== mark?.isDir)
          hydrate({ expanded: found.expanded, selected: found.selection });
      }
      setRestored(true);
    };
    void restore();
  }, [deviceSn, client, roots, fallbackRoot, isSettled, isLed]);

  useEffect(() => {
    if (!isRestored || deviceSn === null) return;
    const writer = createContextLibraryPreferencesWriter();
    const end = useContextTreeStore.subscribe((state, before) => {
      const { selected, expanded } = state;
      // On the way to another device the tree is emptied; that is no choice of the user.
      if (!snMatches(state.deviceSn, deviceSn) || !selected) return;
      if (selected === before.selected && expanded === before.expanded) return;
      const expandedPaths = Object.keys(expanded).slice(-MOST_EXPANDED);
      writer.schedule(deviceSn, { selectedPath: selected.path, expandedPaths });
    });
    // A window that closes doesn't take its parts of the page away first.
    window.addEventListener("pagehide", writer.flush);
    return () => {
      end();
      writer.flush();
      window.removeEventListener("pagehide", writer.flush);
    };
  }, [isRestored, deviceSn]);
  return isRestored;
}
