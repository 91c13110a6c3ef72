import { useMemo } from "react";
import type { NasFileItem } from "#shared/device-files.ts";
import type { TreeRoot, TreeSection } from "#src/services/device-files/roots.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { buildTreeRows, type RowsInput, type TreeRow } from "./tree/rows.ts";

type Shown = Pick<RowsInput, "pinnedNewFolder" | "revealed" | "guide"> & { sections: readonly TreeSection[] };

/** The rows of the tree. They are made anew only when what they show has changed. */
export function useTreeRows({ sections, pinnedNewFolder = null, revealed = null, guide }: Shown): TreeRow[] {
  const nodes = useContextTreeStore((state) => state.nodes);
  const expanded = useContextTreeStore((state) => state.expanded);
  const consented = useContextTreeStore((state) => state.consented);
  const agents = useWorkspaceStore((state) => state.agents);
  const nameOf = useMemo(() => {
    const names = new Map(agents.map(({ id, name }) => [id, name]));
    // An agent's home has the agent's name, whatever the device calls it.
    return ({ path, filename }: NasFileItem, root: TreeRoot) =>
      root.kind === "agent-space" && path === `${root.path}/${filename}` ? names.get(filename) : undefined;
  }, [agents]);
  return useMemo(
    () => buildTreeRows({ sections, nodes, expanded, consented, pinnedNewFolder, revealed, guide, nameOf }),
    [sections, nodes, expanded, consented, pinnedNewFolder, revealed, guide, nameOf],
  );
}
