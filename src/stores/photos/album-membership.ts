import { t } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { AlbumPick } from "#src/utils/photos/media-converters.ts";

const MAX_MEMBERSHIP_PAGES = 4;
const MEMBERSHIP_PAGE_SIZE = 500;

type Client = Pick<LocalServerClient, "listAlbumItems">;

const stillCurrent = (isCurrent: () => boolean) => {
  if (!isCurrent()) throw new DOMException("Album selection changed", "AbortError");
};

/** Which of the paths are in an album. It reads a few pages at most; `complete` says whether all is known. */
export async function selectedAlbumPaths(
  client: Client,
  albumId: number,
  paths: ReadonlySet<string>,
  isCurrent: () => boolean,
): Promise<{ found: ReadonlySet<string>; complete: boolean }> {
  const found = new Set<string>();
  let offset = 0;
  for (let page = 0; page < MAX_MEMBERSHIP_PAGES && found.size < paths.size; page += 1) {
    stillCurrent(isCurrent);
    const answer = await client.listAlbumItems(albumId, { limit: MEMBERSHIP_PAGE_SIZE, offset });
    stillCurrent(isCurrent);
    for (const { path } of answer.items) if (typeof path === "string" && paths.has(path)) found.add(path);
    if (!answer.has_more || found.size === paths.size) return { found, complete: true };
    const next = answer.next_offset ?? offset + answer.items.length;
    if (!answer.items.length || !Number.isFinite(next) || next <= offset)
      throw new Error(t("content:photoAlbum.errors.albumItemsLoadFailed"));
    offset = next;
  }
  return { found, complete: found.size === paths.size };
}

/** Adds what isn't in the album yet. Answers how many came, or nothing where that can't be told for sure. */
export async function addAlbumPicksWithCount(
  client: Client,
  albumId: number,
  items: readonly AlbumPick[],
  submit: (picks: AlbumPick[]) => Promise<unknown>,
  isCurrent: () => boolean,
): Promise<number | undefined> {
  const picks = new Map<string, AlbumPick>();
  for (const { path, type } of items) {
    const trimmed = path.trim();
    if (trimmed && !picks.has(trimmed)) picks.set(trimmed, { path: trimmed, type });
  }
  const before = await selectedAlbumPaths(client, albumId, new Set(picks.keys()), isCurrent);
  const pending = [...picks.values()].filter(({ path }) => !before.found.has(path));
  if (!pending.length) return 0;
  stillCurrent(isCurrent);
  await submit(pending);
  stillCurrent(isCurrent);
  if (!before.complete) return undefined;
  try {
    const after = await selectedAlbumPaths(client, albumId, new Set(pending.map(({ path }) => path)), isCurrent);
    return after.complete ? after.found.size : undefined;
  } catch (error) {
    stillCurrent(isCurrent);
    // They are in the album; only nobody can count them.
    console.info("[photos] an album can't be read after adding to it", error);
    return undefined;
  }
}
