import { create } from "zustand";
import { filledText, finite, list, optional, or, record, text } from "#shared/readers.ts";
import { t } from "#src/i18n/content.ts";
import { inPortions } from "#src/services/device-files/portions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isUnclear, madeOnce, settled } from "#src/services/local-server/settled.ts";
import { currentClientOf } from "#src/stores/connection/index.ts";
import { Changes } from "#src/utils/changes.ts";
import type { AlbumItem, AlbumPick } from "#src/utils/photos/media-converters.ts";
import { coverOf, type PhotoAlbum, toPhotoAlbum } from "./album-records.ts";
import { keptLanding } from "./kept-landing.ts";
import { capturePhotoRequest } from "./request-guard.ts";

const PAGE = 500;
const MOST_KEPT = 200;

const member = record({
  path: filledText(8192),
  uni_key: optional(filledText(512)),
  type: or(text(16), "image"),
  taken_at: or(finite, 0),
  added_at: or(finite, 0),
  thumbnail_url: optional(filledText(8192)),
});

const keptAlbums = keptLanding(
  "albums",
  list(
    record({
      id: finite,
      title: text(1000),
      createdAt: finite,
      coverPath: optional(filledText(8192)),
      itemCount: finite,
    }),
    MOST_KEPT,
  ),
);

type Paging = {
  deviceSn: string;
  hasMore: boolean;
  nextOffset: number;
  total?: number | undefined;
};

type Albums = {
  albums: readonly PhotoAlbum[];
  itemsByAlbum: ReadonlyMap<number, readonly AlbumItem[]>;
  itemMetaByAlbum: ReadonlyMap<number, Paging>;
  /** Whose the list is. */
  itemCacheDeviceSn: string | undefined;
  phase: "idle" | "loading" | "error";
  error: string | undefined;
};
type Client = LocalServerClient | undefined;

type AlbumActions = {
  fetch: (client: Client) => Promise<void>;
  fetchItems: (client: LocalServerClient, albumId: number, options?: { reset?: boolean }) => Promise<void>;
  /**
   * Pages through an album until all of it is there, or as much as is wanted; `anew` also when it was there already. What is
   * known stays until then: the first part of a list looks as if the rest had gone.
   */
  ensureAllAlbumItems: (
    client: Client,
    albumId: number,
    options?: { maxItems?: number; anew?: boolean },
  ) => Promise<void>;
  /** Answers the new album's id, or nothing when there is none. */
  create: (client: Client, title: string) => Promise<number | undefined>;
  rename: (client: Client, albumId: number, title: string) => Promise<void>;
  setCover: (client: Client, albumId: number, path: string, type?: "image" | "video") => Promise<void>;
  remove: (client: Client, albumId: number) => Promise<void>;
  addItems: (client: Client, albumId: number, picks: readonly AlbumPick[]) => Promise<void>;
  removeItems: (client: Client, albumId: number, paths: readonly string[]) => Promise<void>;
};

const EMPTY: Albums = {
  albums: [],
  itemsByAlbum: new Map(),
  itemMetaByAlbum: new Map(),
  itemCacheDeviceSn: undefined,
  phase: "idle",
  error: undefined,
};

/** By device and name: new albums of which nobody knows whether they were made. */
const unanswered = new Set<string>();

const updated = (device: LocalServerClient, albumId: number, wanted: { title: string } | { cover_path: string }) =>
  settled(
    () => device.updateAlbum(albumId, wanted),
    async () => {
      const isAsWanted = (one: Record<string, unknown>) =>
        Object.entries(wanted).every(([field, value]) => one[field] === value);
      return (await device.listAlbums()).find((one) => one.id === albumId && isAsWanted(one));
    },
  );

const toItem = (row: unknown): AlbumItem[] => {
  const read = member(row);
  if (!read) return [];
  const { path, uni_key: uniKey, type, taken_at: takenAt, added_at: addedAt, thumbnail_url: thumbnail } = read;
  return [{ path, uniKey, type: type === "video" ? "video" : "image", takenAt, addedAt, thumbnail }];
};

/** The user's albums on the connected device. Every window has its own; what belongs to a former session is dropped. */
export const usePhotoAlbumStore = create<Albums & AlbumActions>((set, get) => {
  const patch = (albumId: number, change: (album: PhotoAlbum) => Partial<PhotoAlbum>) =>
    set(({ albums }) => ({
      albums: albums.map((album) => (album.id === albumId ? { ...album, ...change(album) } : album)),
    }));
  const requestOf = (client: LocalServerClient) => capturePhotoRequest(client, () => get().itemCacheDeviceSn);
  const changes = new Changes();
  /** Runs a change, and what follows from its answer while that still has a meaning. */
  const change = async <T>(
    client: Client,
    ask: (client: LocalServerClient) => Promise<T>,
    follow: (answer: T) => unknown,
  ) => {
    if (!client) throw new Error(t("content:photoAlbum.errors.notConnected"));
    const request = requestOf(client);
    if (!request.canStart()) return;
    const answer = await ask(currentClientOf(client));
    changes.made();
    if (request.isCurrent()) await follow(answer);
  };
  /** Of each album, the reading that began last: earlier ones may know less. */
  const readings = new Map<number, object>();
  const keepItems = (albumId: number, items: readonly AlbumItem[], meta: Paging) => {
    set(({ itemsByAlbum, itemMetaByAlbum }) => ({
      itemsByAlbum: new Map(itemsByAlbum).set(albumId, items),
      itemMetaByAlbum: new Map(itemMetaByAlbum).set(albumId, meta),
    }));
    const { total } = meta;
    if (total !== undefined && get().albums.some(({ id, itemCount }) => id === albumId && itemCount !== total))
      patch(albumId, () => ({ itemCount: total }));
  };
  const recount = async (known: LocalServerClient, albumId: number) => {
    const client = currentClientOf(known);
    const isWhole = get().itemMetaByAlbum.get(albumId)?.hasMore === false;
    if (isWhole) await get().ensureAllAlbumItems(client, albumId, { anew: true });
    else await get().fetchItems(client, albumId, { reset: true });
    // The device takes a cover out of the first pictures.
    const album = get().albums.find(({ id }) => id === albumId);
    if (album?.itemCount && !album.coverPath) await get().fetch(client);
  };
  /** The change itself worked; a list that can't be read again is no failure of it. */
  const unlessUnread = (error: unknown) => console.info("[photos] an album can't be read again", error);

  return {
    ...EMPTY,
    fetch: async (client) => {
      if (!client) return set(EMPTY);
      const request = requestOf(client);
      if (!request.canStart()) return undefined;
      const { deviceSn } = client;
      if (get().itemCacheDeviceSn !== deviceSn) {
        const known = keptAlbums.read(deviceSn) ?? [];
        const albums = known.map(({ coverPath, ...album }) => ({ ...album, ...coverOf(client, coverPath) }));
        set({ ...EMPTY, albums, itemCacheDeviceSn: deviceSn });
      }
      set({ phase: "loading", error: undefined });
      try {
        await client.ensureAuth();
        const rows = await changes.ask(() => client.listAlbums(), request.isCurrent);
        if (rows) set({ albums: rows.map((row) => toPhotoAlbum(row, client)), phase: "idle" });
      } catch (error) {
        if (request.isCurrent()) set({ phase: "error", error: error instanceof Error ? error.message : "" });
      }
      return undefined;
    },
    fetchItems: async (client, albumId, { reset = false } = {}) => {
      const request = requestOf(client);
      const known = reset ? undefined : get().itemMetaByAlbum.get(albumId);
      const offset = known?.deviceSn === client.deviceSn ? known.nextOffset : 0;
      const { items, total, has_more, next_offset } = await client.listAlbumItems(albumId, { limit: PAGE, offset });
      if (!request.isCurrent()) return;
      const before = offset === 0 ? [] : (get().itemsByAlbum.get(albumId) ?? []);
      const there = new Set(before.map(({ path }) => path));
      const page = items.flatMap(toItem).filter(({ path }) => !there.has(path));
      const nextOffset = next_offset ?? offset + items.length;
      keepItems(albumId, [...before, ...page], { deviceSn: client.deviceSn, hasMore: has_more, nextOffset, total });
    },
    ensureAllAlbumItems: async (client, albumId, { maxItems = Infinity, anew = false } = {}) => {
      if (!client) return;
      const { deviceSn } = client;
      const known = get().itemMetaByAlbum.get(albumId);
      const isThere = !known?.hasMore || (get().itemsByAlbum.get(albumId)?.length ?? 0) >= maxItems;
      if (!anew && known?.deviceSn === deviceSn && isThere) return;
      const request = requestOf(client);
      const reading = {};
      readings.set(albumId, reading);
      const members = new Map<string, AlbumItem>();
      for (let offset = 0; request.canStart();) {
        const page = await client.listAlbumItems(albumId, { limit: PAGE, offset });
        if (!request.isCurrent() || readings.get(albumId) !== reading) return;
        for (const item of page.items.flatMap(toItem)) if (!members.has(item.path)) members.set(item.path, item);
        const { total, has_more: hasMore, next_offset: nextOffset = offset + page.items.length } = page;
        if (!hasMore || members.size >= maxItems)
          return keepItems(albumId, [...members.values()], { deviceSn, hasMore, nextOffset, total });
        if (nextOffset <= offset) throw new Error(t("content:photoAlbum.errors.albumItemsLoadFailed"));
        offset = nextOffset;
      }
    },
    create: async (client, title) => {
      const name = title.trim();
      if (!name) return undefined;
      let id: number | undefined;
      await change(
        client,
        async (device) => {
          const key = `${device.deviceSn} ${name}`;
          const isIt = (one: { title: string }) => one.title === name;
          // The device has each name once, and would refuse the one that the last try has made.
          const made = unanswered.has(key)
            ? (await device.listAlbums()).find((one) => isIt(one) && one.item_count === 0)
            : undefined;
          unanswered.delete(key);
          if (made) return made;
          try {
            return await madeOnce(() => device.createAlbum(name), device.listAlbums, { idOf: ({ id }) => id, isIt });
          } catch (error) {
            if (isUnclear(error)) unanswered.add(key);
            throw error;
          }
        },
        (row) => {
          set(({ albums }) => ({ albums: [toPhotoAlbum(row, client), ...albums.filter((one) => one.id !== row.id)] }));
          ({ id } = row);
        },
      );
      return id;
    },
    rename: async (client, albumId, title) => {
      const wanted = title.trim();
      if (!wanted) return;
      await change(
        client,
        (device) => updated(device, albumId, { title: wanted }),
        () => patch(albumId, () => ({ title: wanted })),
      );
    },
    setCover: async (client, albumId, path, type) => {
      if (!path) return;
      await change(
        client,
        (device) => updated(device, albumId, { cover_path: path }),
        ({ cover_path }) => {
          if (cover_path !== path) throw new Error(t("content:photoAlbum.errors.coverUnsupported"));
          patch(albumId, () => ({ ...coverOf(client, path), ...(type && { coverType: type }) }));
        },
      );
    },
    remove: async (client, albumId) =>
      change(
        client,
        (device) => {
          const isGone = async () => (await device.listAlbums()).every(({ id }) => id !== albumId) || undefined;
          return settled<unknown>(() => device.deleteAlbum(albumId), isGone);
        },
        () => set(({ albums }) => ({ albums: albums.filter(({ id }) => id !== albumId) })),
      ),
    addItems: async (client, albumId, picks) => {
      if (!picks.length) return;
      await change(
        client,
        (device) => inPortions(picks, (portion) => device.addAlbumItems(albumId, portion)),
        async ({ done, error }) => {
          patch(albumId, ({ itemCount }) => ({ itemCount: itemCount + done.length }));
          if (client) await recount(client, albumId).catch(unlessUnread);
          if (error !== undefined) throw error;
        },
      );
    },
    removeItems: async (client, albumId, paths) => {
      const valid = paths.filter((path) => path.trim() !== "");
      if (!valid.length) throw new Error(t("content:photoAlbum.errors.removeNoValidPath"));
      await change(
        client,
        (device) => inPortions(valid, (portion) => device.removeAlbumItems(albumId, portion)),
        async ({ done, error }) => {
          patch(albumId, ({ itemCount }) => ({ itemCount: Math.max(itemCount - done.length, 0) }));
          // To read a long album anew takes its time.
          const gone = new Set(done);
          const left = (get().itemsByAlbum.get(albumId) ?? []).filter((item) => !gone.has(item.path));
          set(({ itemsByAlbum }) => ({ itemsByAlbum: new Map(itemsByAlbum).set(albumId, left) }));
          if (client) await recount(client, albumId).catch(unlessUnread);
          if (error !== undefined) throw error;
        },
      );
    },
  };
});

usePhotoAlbumStore.subscribe(({ albums, itemCacheDeviceSn: deviceSn }, before) => {
  if (deviceSn === undefined || albums === before.albums || deviceSn !== before.itemCacheDeviceSn) return;
  const shown = albums.slice(0, MOST_KEPT).map(({ id, title, createdAt, coverPath, itemCount }) => {
    const album = { id, title, createdAt, itemCount };
    return coverPath ? { ...album, coverPath } : album;
  });
  keptAlbums.write(deviceSn, shown);
});
