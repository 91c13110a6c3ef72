import { useSyncExternalStore } from "react";
import { filledText, list, matching, record } from "#shared/readers.ts";
import { t } from "#src/i18n/content.ts";
import { type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";
import { isWithin } from "#src/utils/device-files/paths.ts";
import { Listeners } from "#shared/listeners.ts";
import { readOwnedRecord, tokenStorage, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MAX_COVERS = 200;
/** The file or its folder doesn't exist. */
const GONE: readonly unknown[] = [60_001, 60_004, 62_002];

const cover = record({
  deviceSn: filledText(128),
  categoryId: filledText(128),
  path: matching(/^\/[^]{0,4095}$/),
});
type Cover = { deviceSn: string; categoryId: string; path: string };
const covers = list(cover);

const changed = new Listeners();
/** Each change gives a new list, so that views see it. */
let known: { account: string | undefined; covers: readonly Cover[] } | undefined;

/** The covers that this account has chosen for scenes. What is damaged counts as none. */
export function readCovers(): readonly Cover[] {
  const account = tokenStorage.getUserSub();
  if (!known || known.account !== account) {
    const read = covers(readOwnedRecord(STORAGE_KEYS.sceneAlbumCovers)) ?? [];
    known = { account, covers: read.slice(0, MAX_COVERS) };
  }
  return known.covers;
}

function write(next: readonly Cover[]): void {
  if (!writeOwnedRecord(STORAGE_KEYS.sceneAlbumCovers, next))
    throw new Error(t("content:photoAlbum.errors.saveFailed"));
  known = undefined;
  changed.tell();
}

const isFor = (deviceSn: string, categoryId: string) => (one: Cover) =>
  one.deviceSn === deviceSn && one.categoryId === categoryId;

export const readSceneAlbumCover = (deviceSn: string, categoryId: string): string | undefined =>
  readCovers().find(isFor(deviceSn, categoryId))?.path;

/** Fails when it can't be kept; the old cover stays then. */
export function writeSceneAlbumCover(deviceSn: string, categoryId: string, path: string): void {
  const chosen = cover({ deviceSn, categoryId, path });
  if (!chosen) throw new Error(t("content:photoAlbum.errors.saveFailed"));
  const others = readCovers().filter((one) => !isFor(deviceSn, categoryId)(one));
  write([chosen, ...others].slice(0, MAX_COVERS));
}

/** Covers whose files are gone for sure, or lie elsewhere. */
export function removeSceneAlbumCoversForPaths(
  deviceSn: string,
  paths: readonly string[],
  expectedOwner: string | undefined,
): void {
  if (!expectedOwner || expectedOwner !== tokenStorage.getUserSub() || !deviceSn) return;
  const removed = paths.filter((path) => path.startsWith("/"));
  const before = readCovers();
  const kept = before.filter((one) => one.deviceSn !== deviceSn || !removed.some((path) => isWithin(one.path, path)));
  if (kept.length < before.length) write(kept);
}

/** The bin only says which covers may be gone; the device knows. */
export async function reconcileDeletedSceneAlbumCovers(
  client: Pick<LocalServerClient, "deviceSn" | "getFileDetail">,
  paths: readonly string[],
  isCurrent: () => boolean,
): Promise<void> {
  const owner = tokenStorage.getUserSub();
  const stands = () => isCurrent() && owner !== undefined && tokenStorage.getUserSub() === owner;
  const candidates = new Set(paths);
  const chosen = readCovers().filter((one) => one.deviceSn === client.deviceSn && candidates.has(one.path));
  for (const path of new Set(chosen.map((one) => one.path))) {
    if (!stands()) return;
    try {
      await client.getFileDetail(path);
    } catch (error) {
      const isGone = error instanceof LocalServerError && GONE.includes(error.code);
      if (isGone && stands()) removeSceneAlbumCoversForPaths(client.deviceSn, [path], owner);
    }
  }
}

/** The cover that the user has chosen for a scene, if any. */
export const useSceneAlbumCovers = (): readonly Cover[] =>
  useSyncExternalStore((told) => changed.add(told), readCovers);
