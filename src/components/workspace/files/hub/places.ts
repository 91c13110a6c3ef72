import { FileType, type NasFileItem } from "#shared/device-files.ts";
import { filledText, flag, oneOf, optional, record } from "#shared/readers.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import type { WordSearch } from "#src/services/device-files/search.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { currentClientOf } from "#src/stores/connection/index.ts";
import { toNasFileItemFromIndexItem } from "#src/utils/device-files/kinds.ts";
import { isWithin, withinAny } from "#src/utils/device-files/paths.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import type { RowSource } from "./use-file-rows.ts";

export const LENSES = ["images", "videos", "audios", "documents", "others"] as const;
const VIEWS = ["outputs", "recent", ...LENSES, "disks", "snapshot", "recycle"] as const;
export type HubView = (typeof VIEWS)[number];

/** What the address of the files' page says: a folder, a kind or a tag. Nothing is the user's own files. */
export const readHubSearch = record({
  path: optional(filledText(4096)),
  view: optional(oneOf(...VIEWS)),
  tag: optional(filledText(256)),
});
export type HubPlace = { path?: string | undefined; view?: HubView | undefined; tag?: string | undefined };

const ALL = [FileType.Image, FileType.Video, FileType.Audio, FileType.Document, FileType.Archive, FileType.Other];
const TYPES: Partial<Record<HubView, readonly number[]>> = {
  images: [FileType.Image],
  videos: [FileType.Video],
  audios: [FileType.Audio],
  documents: [FileType.Document],
  others: [FileType.Archive, FileType.Application, FileType.Torrent, FileType.Other],
  outputs: ALL,
};

export const SORT_MODES = ["name", "size", "type", "time"] as const;
export type SortMode = (typeof SORT_MODES)[number];
export type Sort = { mode: SortMode; direction: "asc" | "desc" };
const SORT_TYPE: Record<SortMode, number> = { name: 1, size: 2, type: 3, time: 5 };

/** How the user looks at files, wherever that is. */
export type Look = { sort: Sort; isGrid: boolean };
const kept = record({
  sort: record({ mode: oneOf(...SORT_MODES), direction: oneOf("asc", "desc") }),
  isGrid: flag,
});
export const readLook = (): Look =>
  kept(storage.getObject(STORAGE_KEYS.filesView)) ?? { sort: { mode: "name", direction: "asc" }, isGrid: false };

/** The same column once more turns the order round. */
export const nextSort = (now: Sort, mode: SortMode): Sort =>
  mode === now.mode
    ? { mode, direction: now.direction === "asc" ? "desc" : "asc" }
    : { mode, direction: mode === "name" || mode === "type" ? "asc" : "desc" };

export type SearchScope = "current" | "mine" | "all";
type SearchInput = {
  scope: SearchScope;
  place: HubPlace;
  folder: string | undefined;
  userRoot: string | undefined;
  agentRoot: string | undefined;
  isOfAgents: boolean;
  /** The name of the place's tag. */
  tagName: string | undefined;
};
export type SearchWithin = Pick<WordSearch, "folder" | "types" | "tags">;

/** Where a search looks. What was begun among the pictures, or below a tag, stays there until the user wants more. */
export function buildSearchRequest(input: SearchInput): SearchWithin {
  const { scope, place, folder, userRoot, agentRoot, isOfAgents, tagName } = input;
  if (scope === "all") return {};
  if (scope === "mine") return { folder: userRoot };
  if (tagName !== undefined) return { tags: [tagName] };
  if (place.view === "outputs") return { folder: agentRoot };
  const types = place.view && TYPES[place.view];
  return types ? { folder: isOfAgents ? agentRoot : userRoot, types } : { folder: folder ?? userRoot };
}

type Input = {
  /** Any client of the device. */
  client: LocalServerClient;
  place: HubPlace;
  /** The folder that is shown where the place is one. */
  folder: string | undefined;
  userRoot: string | undefined;
  agentRoot: string | undefined;
  /** Nothing of these may be shown. Lists of all folders wait until they are known. */
  closedDisks: readonly string[] | undefined;
  isOfAgents: boolean;
  sort: Sort;
};

const RECENT = 50;
/** So far the index is read for as many that aren't sessions. */
const MOST_PAGES = 10;
const PAGE = 200;
const AT_ONCE = 6;

/** The newest files that fit, as far as the device's index knows. */
async function newestFiles(
  client: LocalServerClient,
  paths: readonly string[],
  fits: (item: { path: string }) => boolean,
): Promise<NasFileItem[]> {
  const found: NasFileItem[] = [];
  const order = { sort_type: SORT_TYPE.time, sort_order: 1 };
  for (let page = 1; page <= MOST_PAGES && found.length < RECENT; page++) {
    const { items } = await client.nasFileIndexDBList({ types: ALL, paths, page, size: PAGE, ...order });
    found.push(...items.map(toNasFileItemFromIndexItem).filter(fits));
    if (items.length < PAGE) break;
  }
  return found;
}

/** The device tells pages. Where some of a tag's files may not be shown, only all pages tell how many are left. */
async function readWholeTag(client: LocalServerClient, tag: string, size: number): Promise<NasFileItem[]> {
  const { content, total } = await client.listFilesByTag(tag, { index: 1, size });
  const pages = [content];
  const others = Array.from({ length: Math.max(0, Math.ceil(total / size) - 1) }, (_, at) => at + 1);
  await severalAtOnce(others, AT_ONCE, async (at) => {
    pages[at] = (await client.listFilesByTag(tag, { index: at + 1, size })).content;
  });
  return pages.flat();
}

/** What the device is asked for. It orders the whole list, of which the page knows a part. */
export function sourceOf(input: Input): RowSource | null {
  const { client: known, place, folder, userRoot, agentRoot, isOfAgents, sort, closedDisks } = input;
  const order = { sort_type: SORT_TYPE[sort.mode], sort_order: sort.direction === "desc" ? 1 : 0 };
  const isClosed = withinAny(closedDisks ?? []);
  if (place.tag !== undefined) {
    const { tag } = place;
    if (!closedDisks) return null;
    return {
      load: async (index, size) => {
        const client = currentClientOf(known);
        if (closedDisks.length > 0) {
          const items = (await readWholeTag(client, tag, size)).filter(({ path }) => !isClosed(path));
          return { items: items.slice((index - 1) * size, index * size), total: items.length };
        }
        const { content, total } = await client.listFilesByTag(tag, { index, size });
        return { items: content, total };
      },
    };
  }
  if (place.view === "recent") {
    if (!closedDisks) return null;
    return {
      load: async () => {
        const client = currentClientOf(known);
        const sessions = client.listContextImportSources().then(
          ({ sources }) => sources.flatMap(({ target_path: folder }) => folder || []),
          () => [],
        );
        const recent = await client.getRecentFiles(RECENT);
        // Coding agents write all day, and their backups follow them.
        const folders = await sessions;
        const fits = ({ path }: { path: string }) =>
          !isClosed(path) && !folders.some((folder) => isWithin(path, folder));
        const items: NasFileItem[] = recent.filter(fits).map((item) => ({ ...item }));
        // After a backup the device names nothing else.
        if (recent.length === RECENT && items.length < RECENT) {
          const roots = [userRoot, agentRoot].flatMap((root) => root ?? []);
          const known = new Set(items.map(({ path }) => path));
          const others = await newestFiles(client, roots, (item) => fits(item) && !known.has(item.path)).catch(
            () => [],
          );
          items.push(...others.slice(0, RECENT - items.length));
        }
        return { items, total: items.length };
      },
    };
  }
  const types = place.view && TYPES[place.view];
  if (types) {
    const root = isOfAgents || place.view === "outputs" ? agentRoot : userRoot;
    if (!root) return null;
    return {
      load: async (page, size) => {
        const query = { types, paths: [root], page, size, ...order };
        const { items, total } = await currentClientOf(known).nasFileIndexDBList(query);
        return { items: items.map(toNasFileItemFromIndexItem), total };
      },
    };
  }
  if (!folder || place.view) return null;
  return {
    load: async (index, size) => {
      const options = { index, size, sortType: order.sort_type, sortOrder: order.sort_order };
      const { content, total } = await currentClientOf(known).getFileList(folder, options);
      return { items: content, total };
    },
  };
}
