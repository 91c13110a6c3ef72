import { BoundedMap } from "#shared/bounded-map.ts";
import type { ProducedFileSection } from "#src/services/local-server/index.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import type { FileFilter } from "./filters.ts";

const PRODUCED_FILES_CACHE_TTL_MS = 60_000;
const MAX_ENTRIES = 50;

type Entry = { sections: readonly ProducedFileSection[]; nextCursor: string; updatedAt: number };

// Agents of two devices, or of two accounts, can have the same id; a client belongs to one of them.
const caches = new WeakMap<object, BoundedMap<string, Entry>>();
const cacheOf = (client: object) => {
  const cache = caches.get(client) ?? new BoundedMap<string, Entry>(MAX_ENTRIES);
  caches.set(client, cache);
  return cache;
};

export type Asked = { agentId: string; query: string; category: FileFilter };
const producedFilesCacheKey = ({ agentId, query, category }: Asked) => JSON.stringify([agentId, query, category]);

/** What the device said a moment ago, so that a panel that opens again isn't empty. */
export function getProducedFilesCache(client: object, asked: Asked): Entry | undefined {
  const cache = cacheOf(client);
  const key = producedFilesCacheKey(asked);
  const entry = cache.get(key);
  if (!entry || isRecent(entry.updatedAt, PRODUCED_FILES_CACHE_TTL_MS)) return entry;
  cache.delete(key);
  return undefined;
}

export const setProducedFilesCache = (client: object, asked: Asked, entry: Omit<Entry, "updatedAt">) =>
  void cacheOf(client).set(producedFilesCacheKey(asked), { ...entry, updatedAt: Date.now() });
