import { useCallback, useMemo } from "react";
import { useTranslation } from "#src/i18n/content.ts";
import { buildTreeRoots, findRootForPath } from "#src/services/device-files/roots.ts";
import type { NasSpace } from "#src/services/local-server/index.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { stripAgentOutputSessionBucket } from "#src/utils/device-files/display-path.ts";
import { dirnameTaskPath, stripRoot } from "#src/utils/device-files/paths.ts";

/**
 * The folder that an entry lies in, in the words of the tree. Where the library isn't open, the device's spaces have to be
 * given.
 */
export function useShownPlace(spaces?: readonly NasSpace[]): (path: string) => string {
  const { t } = useTranslation("content");
  const known = useContextTreeStore((state) => state.roots);
  const agents = useWorkspaceStore((state) => state.agents);
  const roots = useMemo(
    () => (spaces ? buildTreeRoots({ spaces, t, recycleSupported: false }).roots : known),
    [spaces, t, known],
  );
  return useCallback(
    (path) => {
      const folder = dirnameTaskPath(stripAgentOutputSessionBucket(path));
      const root = findRootForPath(roots, path);
      // The way through the device tells nobody anything.
      if (!root) return folder.slice(folder.lastIndexOf("/") + 1);
      const below = (stripRoot(folder, root.path) ?? "").split("/").filter(Boolean);
      const home = root.kind === "agent-space" ? agents.find(({ id }) => id === below[0]) : undefined;
      return [root.label, ...(home ? [home.name, ...below.slice(1)] : below)].join(" / ");
    },
    [roots, agents],
  );
}
