import { create } from "zustand";
import { FileType } from "#shared/device-files.ts";
import { InTurn } from "#shared/in-turn.ts";
import type { MediaItem } from "#shared/media-item.ts";
import { filledText, finite, optional, record } from "#shared/readers.ts";
import { type LocalServerClient, makeSessionGuard } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { Changes } from "#src/utils/changes.ts";
import { keptLanding } from "./kept-landing.ts";

export type FavoriteRecord = { path: string; uniKey?: string | undefined; type: string };
type Client = Pick<LocalServerClient, "deviceSn" | "ensureAuth" | "listMediaFavorites" | "setMediaFavorite">;

type Favorites = {
  items: readonly FavoriteRecord[];
  paths: ReadonlySet<string>;
  /** Whose they are. */
  deviceSn: string | undefined;
  phase: "idle" | "loading" | "failed";
  /** What the user has just said, until the device has it. */
  overrides: ReadonlyMap<string, { isFavorite: boolean }>;
  load: (client: Client) => Promise<void>;
  /** Rejects when the device doesn't take it. */
  toggle: (client: Client, item: MediaItem, isFavorite: boolean) => Promise<void>;
};

/** Two quick presses end at the device as the user sees them. */
const calls = new InTurn();
const marks = new Changes();

const keptSummary = keptLanding("favorites", record({ total: finite, newest: optional(filledText(8192)) }));
const summaryOf = (items: readonly FavoriteRecord[]) => ({
  total: items.length,
  ...(items[0] && { newest: items[0].path }),
});

const typeOf = ({ file_type }: MediaItem) => (file_type === FileType.Video ? "video" : "image");

/** The pictures and films that the user likes best, as the device keeps them. */
export const usePhotoFavoritesStore = create<Favorites>((set, get) => ({
  items: [],
  paths: new Set(),
  deviceSn: undefined,
  phase: "idle",
  overrides: new Map(),
  load: async (client) => {
    const hasChanged = makeSessionGuard();
    const { deviceSn } = client;
    // Read again, it stays as it is until the device has told something else.
    const isKnown = get().deviceSn === deviceSn && get().phase === "idle";
    if (get().deviceSn !== deviceSn) set({ items: [], paths: new Set(), overrides: new Map(), deviceSn });
    if (!isKnown) set({ phase: "loading" });
    const isWanted = () => !hasChanged() && get().deviceSn === deviceSn;
    try {
      await client.ensureAuth();
      const answer = await marks.ask(() => client.listMediaFavorites(), isWanted);
      if (!answer) return;
      const { items } = answer;
      // Views that show them draw anew only when something has changed.
      if (isKnown && JSON.stringify(items) === JSON.stringify(get().items)) return;
      set({ items, paths: new Set(items.map(({ path }) => path)), phase: "idle" });
      keptSummary.write(deviceSn, summaryOf(items));
    } catch (error) {
      console.info("[photos] the favourites can't be read", error);
      if (isWanted() && !isKnown) set({ phase: "failed" });
    }
  },
  toggle: async (client, item, isFavorite) => {
    const { path, uni_key } = item;
    const { deviceSn } = client;
    const said = { isFavorite };
    set({ overrides: new Map(get().overrides).set(path, said) });
    try {
      const isSo = async () => {
        const { items } = await client.listMediaFavorites();
        return items.some((known) => known.path === path) === isFavorite;
      };
      const wanted = { path, type: typeOf(item), favorite: isFavorite };
      await calls.run(`${deviceSn} ${path}`, () => settledIf(() => client.setMediaFavorite(wanted), isSo));
      marks.made();
      if (get().deviceSn !== deviceSn) return;
      const others = get().items.filter((known) => known.path !== path);
      const items = isFavorite ? [{ path, uniKey: uni_key, type: typeOf(item) }, ...others] : others;
      set({ items, paths: new Set(items.map((known) => known.path)) });
      if (get().phase === "idle") keptSummary.write(deviceSn, summaryOf(items));
    } finally {
      // A later press has said something else meanwhile.
      if (get().overrides.get(path) === said)
        set({ overrides: new Map([...get().overrides].filter(([other]) => other !== path)) });
    }
  },
}));

/** How many there are, and the newest of them. Until the device has told it, what was last known. */
export function favoriteSummary({ items, deviceSn, phase }: Favorites, sn: string) {
  const isTold = deviceSn === sn && (phase === "idle" || items.length > 0);
  return isTold ? summaryOf(items) : keptSummary.read(sn);
}

/** What was just pressed counts first, then the list, and until it is there what the picture's own row says. */
export function isFavoriteItem({ overrides, paths, deviceSn, phase }: Favorites, sn: string, item: MediaItem): boolean {
  const said = overrides.get(item.path);
  if (said) return said.isFavorite;
  const isListed = deviceSn === sn && paths.has(item.path);
  return isListed || (!(deviceSn === sn && phase === "idle") && item.extensions?.is_favorites === true);
}
