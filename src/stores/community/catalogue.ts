import { create } from "zustand";
import { BoundedMap } from "#shared/bounded-map.ts";
import { t } from "#src/i18n/community.ts";
import { listOrvellShares, type ShareQuery, type ShareTemplate } from "#src/services/orvell-shares/index.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { newestQuestion, sessionKey, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

export type CatalogueQuery = Pick<ShareQuery, "q" | "source_type" | "agent_form" | "category" | "sort">;

const FRESH_MS = 60_000;
const PAGE = 30;

type Catalogue = {
  items: readonly ShareTemplate[];
  /** What the items are the answer to. */
  listQueryKey: string;
  loading: boolean;
  error: string | null;
  /** Shows the first page. `force` asks anew, `silent` leaves what is there until the answer comes. */
  loadList: (query: CatalogueQuery, options?: { force?: boolean; silent?: boolean }) => Promise<void>;
};

const known = new BoundedMap<string, { items: readonly ShareTemplate[]; cachedAt: number }>(50);

const communityCatalogQueryKey = ({
  q = "",
  source_type = "",
  agent_form = "",
  category = "",
  sort = "hot",
}: CatalogueQuery) => JSON.stringify([q, source_type, agent_form, category, sort]);
const scopedListKey = (queryKey: string) => `${sessionKey()} ${queryKey}`;

const lists = newestQuestion();

/** The templates on show. Of several questions only the last one is answered on the screen. */
export const useCommunityCatalog = create<Catalogue>((set, get) => ({
  items: [],
  listQueryKey: "",
  loading: false,
  error: null,
  loadList: (query, { force = false, silent = false } = {}) =>
    lists.ask(async (isNewest) => {
      const listQueryKey = communityCatalogQueryKey(query);
      const cacheKey = scopedListKey(listQueryKey);
      const cached = force ? undefined : known.get(cacheKey);
      if (cached && isRecent(cached.cachedAt, FRESH_MS)) {
        return set({ items: cached.items, listQueryKey, loading: false, error: null });
      }
      const isOther = !silent && listQueryKey !== get().listQueryKey;
      set({ error: null, ...(isOther && { items: [] }), ...(!silent && { loading: true }) });
      try {
        const items = await listOrvellShares({ ...query, sort: query.sort ?? "hot", page: 1, page_size: PAGE });
        if (!isNewest()) return undefined;
        known.set(cacheKey, { items, cachedAt: Date.now() });
        set({ items, listQueryKey });
      } catch (error) {
        console.warn("[store] the templates couldn't be loaded:", error);
        if (isNewest()) set({ error: t("community:site.loadFailed") });
      }
      if (isNewest() && !silent) set({ loading: false });
      return undefined;
    }),
}));

subscribeSessionEpochBoundary(() => {
  lists.drop();
  known.clear();
  useCommunityCatalog.setState({ items: [], listQueryKey: "", loading: false, error: null });
});
