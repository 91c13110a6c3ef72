import { useCallback } from "react";
import { findRootForPath } from "#src/services/device-files/roots.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { stripAgentOutputSessionBucket } from "#src/utils/device-files/display-path.ts";
import { dirnameTaskPath, stripRoot } from "#src/utils/device-files/paths.ts";

/** The folder that an entry lies in, in the words of the tree. */
export function useShownPlace(): (path: string) => string {
  const roots = useContextTreeStore((state) => state.roots);
  const agents = useWorkspaceStore((state) => state.agents);
  return useCallback(
    (path) => {
      const folder = dirnameTaskPath(stripAgentOutputSessionBucket(path));
      const root = findRootForPath(roots, path);
      if (!root) return folder;
      const below = (stripRoot(folder, root.path) ?? "").split("/").filter(Boolean);
      const home = root.kind === "agent-space" ? agents.find(({ id }) => id === below[0]) : undefined;
      return [root.label, ...(home ? [home.name, ...below.slice(1)] : below)].join(" / ");
    },
    [roots, agents],
  );
}
