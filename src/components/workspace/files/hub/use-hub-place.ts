import { useSearch } from "@tanstack/react-router";
import { useMemo } from "react";
import { useTranslation } from "#src/i18n/content.ts";
import { buildTreeRoots, canReadRoot, findRootForPath, type TreeRoot } from "#src/services/device-files/roots.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { useNasSpaces } from "#src/stores/device-files/nas-spaces.ts";
import { useDisks } from "../use-disks.ts";
import { type HubPlace, readHubSearch } from "./places.ts";

const NO_ROOTS: readonly TreeRoot[] = [];

/** Where the address leads on this device, and whether that can be shown. */
export function useHubPlace(client: LocalServerClient | null, deviceSn: string | null) {
  const { t } = useTranslation("content");
  const address = useSearch({ strict: false });
  const place = useMemo<HubPlace>(() => readHubSearch(address) ?? {}, [address]);
  const { spaces, error, isReady: isSettled } = useNasSpaces({ watchDisks: true, deviceSn });
  const { roots, userRoot } = useMemo(
    () => buildTreeRoots({ spaces, spacesError: error, t, recycleSupported: true }),
    [spaces, error, t],
  );
  const known = isSettled ? roots : NO_ROOTS;
  const disks = useDisks({ deviceSn, client, roots: known, fallbackRoot: userRoot ?? roots[0], isSettled });
  const isFolder = place.view === undefined && place.tag === undefined;
  const folder = isFolder ? (place.path ?? userRoot?.path) : undefined;
  const root = folder === undefined ? undefined : findRootForPath(roots, folder);
  const consented = useContextTreeStore((state) => state.consented);
  const closed = roots.filter((one) => !canReadRoot(one, consented)).map(({ path }) => path);
  const closedPaths = JSON.stringify(closed);
  // Only lists that are taken from all folders begin anew when this changes.
  const isOfAll = place.tag !== undefined || place.view === "recent";
  const closedDisks = useMemo(() => JSON.parse(closedPaths) as readonly string[], [closedPaths]);
  return {
    place,
    isFolder,
    folder,
    root,
    /** A disk that the address names, and that the user hasn't opened. */
    closedDisk: root && !canReadRoot(root, consented) ? root : undefined,
    /** All disks of which nothing may be shown; undefined while nobody knows which folders lie on disks. */
    closedDisks: isOfAll && roots.length > 0 ? closedDisks : undefined,
    /** The folder of a disk that was pulled. What was listed of it can't be used any more. */
    pulled: isSettled && !error && !root ? folder : undefined,
    /** Why nobody knows which folders the device has. */
    foldersFailure:
      error !== undefined && roots.length === 0
        ? humanizeFileError(error, t("contextLibrary.content.spacesFailed"))
        : undefined,
    isSettled,
    spaces,
    roots,
    userRoot: userRoot?.path,
    agentRoot: roots.find(({ kind }) => kind === "agent-space")?.path,
    disks,
  };
}
