import { flag, isRecord, list, openRecord, optional, record, text } from "#shared/readers.ts";
import {
  isCommunityStoreQapp,
  listStoreQappCatalog,
  type StoreQappBuiltinItem,
  type StoreQappCatalogItem,
} from "#src/services/app-store/catalogue.ts";
import { probeStoreQappSupport } from "#src/services/app-store/support.ts";
import type { InstalledStoreApp, StoreAppInstallAttempt } from "#src/services/local-server/domains/installed-apps.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { sharedStoreCapabilities } from "#src/stores/device-apps/store-capabilities.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

/** All that the store's cards need to know, from the cloud and from one device. */
export type RecommendedAppsSources = {
  catalog: StoreQappCatalogItem[];
  builtin?: StoreQappBuiltinItem[];
  arch: string;
  supported: boolean;
  installed: InstalledStoreApp[];
  progress: boolean;
  update: boolean;
  attempts: StoreAppInstallAttempt[];
};

export type StoreUpdate = {
  fromReleaseId: string;
  fromVersion: string;
  toReleaseId: string;
  toVersion: string;
  customized?: boolean;
};
export type StoreCard = {
  kind: "qapp";
  key: string;
  qapp: StoreQappCatalogItem;
  /** The app's name on the device, if it is there. */
  installedSlug?: string;
  update?: StoreUpdate;
};
export type PhotosCard = { kind: "photos"; key: "photos"; installed: boolean; cloud?: StoreQappBuiltinItem };
export type RecommendedAppItem = StoreCard | PhotosCard;

const BUILTIN_PHOTOS_SLUG = "photos";

/** Reads the cloud and the device at the same time. Only a device without a store counts as one that has none. */
export async function fetchRecommendedAppsSources(client: LocalServerClient): Promise<RecommendedAppsSources> {
  const catalogue = listStoreQappCatalog();
  // It is awaited last; until then its failure is nobody's.
  catalogue.catch(() => {});
  const probe = await probeStoreQappSupport({ getStoreRuntimeCapabilities: () => sharedStoreCapabilities(client) });
  const orMissing = (error: unknown) => {
    if (isMissingRouteError(error)) return undefined;
    throw error;
  };
  const installed = probe.supported ? await client.listInstalledStoreQapps().catch(orMissing) : undefined;
  const supported = installed !== undefined;
  const attempts =
    supported && probe.progress
      ? await client
          .listStoreQappInstalls()
          .catch((error: unknown) => (isMissingRouteError(error) ? undefined : ([] as StoreAppInstallAttempt[])))
      : undefined;
  const { items, builtin } = await catalogue;
  return {
    catalog: items,
    ...(builtin.length > 0 && { builtin }),
    arch: probe.arch,
    supported,
    installed: installed ?? [],
    progress: attempts !== undefined,
    update: supported && probe.update,
    attempts: attempts ?? [],
  };
}

const versionParts = (version: string) =>
  /^v?\d+(?:\.\d+)*$/.test(version.trim()) ? version.trim().replace("v", "").split(".").map(Number) : undefined;

/** Versions that can't be read may be newer. */
function isNewer(version: string, than: string): boolean {
  const [a, b] = [versionParts(version), versionParts(than)];
  if (!a || !b) return true;
  for (let at = 0; at < Math.max(a.length, b.length); at++) {
    const difference = (a[at] ?? 0) - (b[at] ?? 0);
    if (difference) return difference > 0;
  }
  return false;
}

export const isStoreQappUpdateAvailable = (
  item: Pick<StoreQappCatalogItem, "release_id" | "version">,
  installed: Pick<InstalledStoreApp, "release_id" | "version">,
  { update }: Pick<RecommendedAppsSources, "update">,
): boolean =>
  update &&
  item.release_id !== "" &&
  item.release_id !== installed.release_id &&
  isNewer(item.version, installed.version);

export function qappCard(
  qapp: StoreQappCatalogItem,
  sources: RecommendedAppsSources,
  installedByAsset: ReadonlyMap<string, InstalledStoreApp>,
): StoreCard {
  const installed = installedByAsset.get(qapp.asset_id);
  return {
    kind: "qapp",
    key: qapp.asset_id,
    qapp,
    ...(installed && { installedSlug: installed.slug }),
    ...(installed &&
      isStoreQappUpdateAvailable(qapp, installed, sources) && {
        update: {
          fromReleaseId: installed.release_id,
          fromVersion: installed.version,
          toReleaseId: qapp.release_id,
          toVersion: qapp.version,
          ...(installed.customized !== undefined && { customized: installed.customized }),
        },
      }),
  };
}

const byAsset = ({ installed }: RecommendedAppsSources) => new Map(installed.map((one) => [one.asset_id, one]));
const fitsDevice = ({ arch }: StoreQappCatalogItem, sources: RecommendedAppsSources) =>
  !sources.arch || sources.arch === arch;

/** The cards above the list: what has an update, the album, then all others. */
export function buildRecommendedApps(
  sources: RecommendedAppsSources | null,
  { photos }: { photos?: { installed: boolean } | undefined } = {},
): RecommendedAppItem[] {
  const cloud = sources?.builtin?.find(({ slug }) => slug === BUILTIN_PHOTOS_SLUG);
  const album: RecommendedAppItem[] = photos
    ? [{ kind: "photos", key: "photos", installed: photos.installed, ...(cloud && { cloud }) }]
    : [];
  if (!sources) return album;
  const installed = byAsset(sources);
  const cards = sources.catalog
    .filter((item) => fitsDevice(item, sources) && !isCommunityStoreQapp(item))
    .map((item) => qappCard(item, sources, installed));
  return [...cards.filter(({ update }) => update), ...album, ...cards.filter(({ update }) => !update)];
}

/** What users have made, for the list alone. */
export function buildCommunityApps(
  sources: RecommendedAppsSources | null,
  community: readonly StoreQappCatalogItem[],
): StoreCard[] {
  if (!sources) return [];
  const own = new Set(sources.catalog.map(({ asset_id }) => asset_id));
  const installed = byAsset(sources);
  return community
    .filter((item) => !own.has(item.asset_id) && fitsDevice(item, sources))
    .map((item) => qappCard(item, sources, installed));
}

const LARGEST_COPY = 256 * 1024;
const persistedSourcesKey = (region: string, deviceSn: string) =>
  `${STORAGE_KEYS.storeSources}${region}:${shortHash(deviceSn)}`;

const known = openRecord({ asset_id: text(), slug: text() });
const whole = (value: unknown) =>
  Array.isArray(value) && list(known, value.length)(value)?.length === value.length ? value : undefined;
const copy = record({
  catalog: whole,
  installed: whole,
  builtin: optional((value: unknown) => (Array.isArray(value) ? value : undefined)),
  arch: text(),
  supported: flag,
  progress: flag,
  update: flag,
});

/** What the cards showed the last time. A copy that isn't whole counts as none. */
export function readPersistedSources(
  region: string,
  deviceSn: string,
  language: string,
): RecommendedAppsSources | null {
  if (!deviceSn) return null;
  try {
    const stored = storage.getObject(persistedSourcesKey(region, deviceSn));
    if (!isRecord(stored) || stored["language"] !== language) return null;
    const sources = copy(stored["sources"]);
    return sources ? { ...sources, attempts: [] } : null;
  } catch {
    return null;
  }
}

const withoutData = <T extends object>(item: T): T =>
  Object.fromEntries(
    Object.entries(item).map(([key, value]) => [
      key,
      typeof value === "string" && value.startsWith("data:") ? "" : (value as unknown),
    ]),
  ) as T;

/** The page's storage is small, and holds what the user has written. Pictures and long lists have no place there. */
export function writePersistedSources(
  region: string,
  deviceSn: string,
  language: string,
  sources: RecommendedAppsSources,
): void {
  const kept = {
    ...sources,
    catalog: sources.catalog.map(withoutData),
    ...(sources.builtin && { builtin: sources.builtin.map(withoutData) }),
    attempts: [],
  };
  const json = JSON.stringify({ language, sources: kept });
  if (deviceSn && json.length <= LARGEST_COPY) storage.keep(persistedSourcesKey(region, deviceSn), json);
}
