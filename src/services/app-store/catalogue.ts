import { filledText, isRecord, or, record, text, finite, type ReadBy, type Reader } from "#shared/readers.ts";
import { request } from "#src/services/account/index.ts";
import { normalizeStoreQappArch } from "./arch.ts";

const CATALOG_MAX_PAGES = 20;
const CATALOG_PAGE_SIZE = 50;
const CATALOG_TIMEOUT_MS = 10_000;
const PATH = "/agent/v1/api/store/qapps";

const words = or(text(), "");
/** Only pictures from the network, or within the answer itself. */
const storeQappImageUrl: Reader<string> = (value) =>
  typeof value === "string" && /^(?:https?:\/\/|data:image\/)/i.test(value) ? value : "";
const amount = or(finite, 0);

export const normalizeCatalogItem = record({
  asset_id: filledText(),
  release_id: words,
  slug: words,
  name: filledText(),
  description: words,
  cover_url: storeQappImageUrl,
  banner_url: storeQappImageUrl,
  icon_emoji: words,
  icon_url: storeQappImageUrl,
  version: words,
  arch: normalizeStoreQappArch,
  size_bytes: amount,
  install_count: amount,
  source: words,
});
/** An app that the store offers. */
export type StoreQappCatalogItem = ReadBy<typeof normalizeCatalogItem>;

const normalizeBuiltinItem = record({
  asset_id: filledText(),
  slug: filledText(),
  name: words,
  description: words,
  cover_url: storeQappImageUrl,
  banner_url: storeQappImageUrl,
});
/** How the store shows an app that every device has. */
export type StoreQappBuiltinItem = ReadBy<typeof normalizeBuiltinItem>;

export type StoreQappCatalog = { items: StoreQappCatalogItem[]; builtin: StoreQappBuiltinItem[] };

export const isCommunityStoreQapp = ({ source }: Pick<StoreQappCatalogItem, "source">): boolean =>
  source === "community";

type Page = { items: unknown[]; builtin: unknown[]; total: number | undefined };
export function readCatalogPage(data: unknown): Page {
  if (Array.isArray(data)) return { items: data, builtin: [], total: undefined };
  const items = isRecord(data) && "items" in data ? (data["items"] ?? []) : undefined;
  if (!isRecord(data) || !Array.isArray(items)) throw new Error(`unexpected ${PATH} response shape`);
  const { builtin, total } = data;
  return { items, builtin: Array.isArray(builtin) ? builtin : [], total: finite(total) };
}

function addNew<T extends { asset_id: string }>(into: Map<string, T>, rows: readonly unknown[], read: Reader<T>): void {
  for (const row of rows) {
    const item = read(row);
    if (item && !into.has(item.asset_id)) into.set(item.asset_id, item);
  }
}

/** All that the store offers, the most wanted first. Without users' apps it also tells how it shows those of the device. */
export async function listStoreQappCatalog({
  includeCommunity = false,
}: { includeCommunity?: boolean } = {}): Promise<StoreQappCatalog> {
  const items = new Map<string, StoreQappCatalogItem>();
  const builtin = new Map<string, StoreQappBuiltinItem>();
  for (let page = 1; page <= CATALOG_MAX_PAGES; page++) {
    const query = new URLSearchParams({ page: `${page}`, page_size: `${CATALOG_PAGE_SIZE}`, sort: "hot" });
    if (includeCommunity) query.set("include", "community");
    else if (page === 1) query.set("include", "builtin");
    // The store is an extra. It signs nobody out.
    const options = { timeoutMs: CATALOG_TIMEOUT_MS, markSessionExpiredOn401: false };
    const { data } = await request(`${PATH}?${query}`, options);
    const read = readCatalogPage(data);
    addNew(items, read.items, normalizeCatalogItem);
    if (page === 1) addNew(builtin, read.builtin, normalizeBuiltinItem);
    const isLast = read.total !== undefined && page * CATALOG_PAGE_SIZE >= read.total;
    if (isLast || read.items.length < CATALOG_PAGE_SIZE) break;
  }
  return { items: [...items.values()], builtin: [...builtin.values()] };
}
