import { dirnameTaskPath, normalizeTaskPath } from "./paths.ts";
import { formatTaskDisplayPath, type PlacedSpace, type SpaceLabels } from "./space-paths.ts";

/** A place on the device, for showing and for leading there. */
export type NasPathTarget = { rawPath: string; displayPath: string; directoryPath: string; selectPath?: string };

/** With `select` the folder opens with the entry chosen in it; without it, the path is the folder that opens. */
export function makeNasPathTarget(
  path: string | undefined,
  spaces: readonly PlacedSpace[] | undefined,
  { select, ...labels }: SpaceLabels & { select?: boolean } = {},
): NasPathTarget | undefined {
  const rawPath = normalizeTaskPath(path);
  if (!rawPath) return undefined;
  const displayPath = formatTaskDisplayPath(rawPath, spaces, labels);
  return select
    ? { rawPath, displayPath, directoryPath: dirnameTaskPath(rawPath), selectPath: rawPath }
    : { rawPath, displayPath, directoryPath: rawPath };
}

/** Where a task's files go, and those of a download come from. */
export const taskPrimaryPathTarget = (
  { type, targetPath }: { type: string; targetPath: string },
  spaces: readonly PlacedSpace[] | undefined,
  labels: SpaceLabels = {},
): NasPathTarget | undefined => makeNasPathTarget(targetPath, spaces, { ...labels, select: type === "download" });
