import { NasSpaceType } from "#shared/device-files.ts";
import { isWithin, normalizeTaskPath } from "#src/utils/device-files/paths.ts";
import type { NasSpace } from "../local-server/domains/files.ts";
import { readLiveExternalSpaces } from "./live-spaces.ts";

/** A whole space, or an agent's home: to delete, move or rename it would take everything in it at once. */
export class KeptFolderError extends Error {
  override readonly name = "KeptFolderError";
}

/** The place can only be read, or only the device itself writes there. */
export class ReadOnlyPlaceError extends Error {
  override readonly name = "ReadOnlyPlaceError";
}

export function isKeptFolder(path: string, spaces: readonly NasSpace[]): boolean {
  const at = normalizeTaskPath(path);
  return spaces.some(({ type, path: space }) => {
    if (isWithin(space, at)) return true;
    const holdsHomes = type === NasSpaceType.AgentSpaceBase;
    return holdsHomes && at.slice(0, at.lastIndexOf("/")) === normalizeTaskPath(space);
  });
}

/** Something new comes to the place; something leaves it or gets another name; something is deleted there. */
export type Change = "put" | "take" | "delete";

/** Spaces that aren't named here take every change. */
const ALLOWED: Partial<Record<number, readonly Change[]>> = {
  [NasSpaceType.External]: [],
  [NasSpaceType.PortableMemory]: ["delete"],
};

export function isAllowed(change: Change, path: string, spaces: readonly NasSpace[]): boolean {
  let holder: NasSpace | undefined;
  // Of spaces within each other the innermost counts.
  for (const space of spaces)
    if (space.path && isWithin(path, space.path) && space.path.length > (holder?.path.length ?? 0)) holder = space;
  // Beside the agents' homes, whatever is put there would count as one more, and never get out again.
  if (change === "put" && holder?.type === NasSpaceType.AgentSpaceBase)
    return normalizeTaskPath(path) !== normalizeTaskPath(holder.path);
  return ALLOWED[holder?.type ?? -1]?.includes(change) ?? true;
}

type Client = Parameters<typeof readLiveExternalSpaces>[0];

/** Whether all of them can leave their places. */
export async function canAllLeave(client: Client, paths: readonly string[]): Promise<boolean> {
  const spaces = await readLiveExternalSpaces(client);
  return paths.every((path) => isAllowed("take", path, spaces));
}

/** Stands before every change of the device's files, whoever asks for it and by whichever way. */
export async function refuseForbidden(client: Client, change: Change, paths: readonly string[]): Promise<void> {
  const spaces = await readLiveExternalSpaces(client);
  const forbidden = paths.find((path) => !isAllowed(change, path, spaces));
  if (forbidden !== undefined) throw new ReadOnlyPlaceError(`"${forbidden}" lies where this can't be done: ${change}`);
  const kept = change === "put" ? undefined : paths.find((path) => isKeptFolder(path, spaces));
  if (kept !== undefined) throw new KeptFolderError(`"${kept}" holds a whole space`);
}
