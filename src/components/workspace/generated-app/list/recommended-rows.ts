import { isCommunityStoreQapp } from "#src/services/app-store/catalogue.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { NativeApp } from "#src/services/local-server/domains/installed-apps.ts";
import type { PhotosCard, RecommendedAppItem, StoreCard } from "#src/stores/app-store/sources.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";

/** What stands in one row of the list of all apps. */
export type AppListRow =
  | { kind: "app"; app: DeviceApp; card?: StoreCard }
  | { kind: "photos"; photos: NativeApp }
  | { kind: "store"; item: StoreCard }
  | { kind: "photos-install"; item: PhotosCard };

/** Apps that most people want, by their names in the store: neither language nor a new name moves them. */
const HOT_SLUGS = ["ops-workbench", "ridev-action-dashboard"];

/** An app that is on the device has the same row as among the installed ones. */
export function recommendedAppListRows(
  items: readonly RecommendedAppItem[],
  local: readonly AppListRow[],
  withCommunity = false,
): AppListRow[] {
  const album = local.find((row) => row.kind === "photos");
  const bySlug = new Map(local.flatMap((row) => (row.kind === "app" ? [[row.app.name, row.app]] : [])));
  return items.flatMap((item): AppListRow[] => {
    if (item.kind === "photos") return [item.installed && album ? album : { kind: "photos-install", item }];
    if (!withCommunity && isCommunityStoreQapp(item.qapp)) return [];
    const app = item.installedSlug === undefined ? undefined : bySlug.get(item.installedSlug);
    return [app ? { kind: "app", app, card: item } : { kind: "store", item }];
  });
}

export function recommendedAppListGroups(items: readonly RecommendedAppItem[], local: readonly AppListRow[]) {
  const store = items.filter((item) => item.kind === "qapp");
  const hot = HOT_SLUGS.flatMap((slug) => store.filter((item) => item.qapp.slug === slug));
  const others = store.filter((item) => !HOT_SLUGS.includes(item.qapp.slug));
  const photos = items.filter((item) => item.kind === "photos");
  return {
    hot: recommendedAppListRows([...photos, ...hot], local),
    workEfficiency: recommendedAppListRows(others, local),
  };
}

type Labels = { photosName: string; photosDescription: string };

/** What a row shows, and nothing else, is what a search finds. */
export function appListRowSearchTexts(row: AppListRow, { photosName, photosDescription }: Labels): string[] {
  if (row.kind === "app") return [titleOf(row.app), row.app.description];
  if (row.kind === "photos")
    return [row.photos.display_name || photosName, row.photos.description || photosDescription];
  if (row.kind === "store") return [row.item.qapp.name || row.item.qapp.slug, row.item.qapp.description];
  const { cloud } = row.item;
  return [cloud?.name.trim() || photosName, cloud?.description || photosDescription];
}
