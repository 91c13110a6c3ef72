import { NasSpaceType } from "#shared/device-files.ts";
import { isWithin, normalizeTaskPath } from "#src/utils/device-files/paths.ts";
import type { NasSpace } from "../local-server/domains/files.ts";
import { readLiveExternalSpaces } from "./live-spaces.ts";

/** A whole space, or an agent's home: to delete, move or rename it would take everything in it at once. */
export class KeptFolderError extends Error {
  override readonly name = "KeptFolderError";
}

export function isKeptFolder(path: string, spaces: readonly NasSpace[]): boolean {
  const at = normalizeTaskPath(path);
  return spaces.some(({ type, path: space }) => {
    if (isWithin(space, at)) return true;
    const holdsHomes = type === NasSpaceType.AgentSpaceBase;
    return holdsHomes && at.slice(0, at.lastIndexOf("/")) === normalizeTaskPath(space);
  });
}

/** Stands before every change that takes a folder from its place, whoever asks for it. */
export async function refuseKeptFolders(
  client: Parameters<typeof readLiveExternalSpaces>[0],
  paths: readonly string[],
): Promise<void> {
  const spaces = await readLiveExternalSpaces(client);
  const kept = paths.find((path) => isKeptFolder(path, spaces));
  if (kept !== undefined) throw new KeptFolderError(`"${kept}" holds a whole space`);
}
