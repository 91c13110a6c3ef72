import { useLocation, useNavigate } from "@tanstack/react-router";
import { createElement, type ReactNode } from "react";
import { Images, LayoutGrid, type LucideIcon } from "lucide-react";
import { useTranslation } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { findLiveApp } from "#src/stores/device-apps/app-instances.ts";
import { titleOf, useNasAppCatalog } from "#src/stores/device-apps/catalog.ts";
import { MOST_PINS } from "#src/stores/device-apps/local-pins.ts";
import { useNativeApps } from "#src/stores/device-apps/native-apps.ts";
import { forgetPin, setAlbumPinned, setAppPinned, useAppPins } from "#src/stores/device-apps/pinning.ts";
import { safeReturnTo, wayBackTo } from "./return-to.ts";

/** An app, or a page of the application itself, that the user pinned to the rail. */
export type PinnedEntry = {
  kind: "app" | "native";
  key: string;
  name: string;
  title: string;
  icon: ReactNode;
  canOpen: boolean;
};

type AppPinning = {
  entries: readonly PinnedEntry[];
  unpin: (entry: PinnedEntry) => void;
  unpinPhotos: () => void;
};

/** What the user keeps at hand, the last pinned first: apps, and pages of the application itself among them. */
export function useSidebarAppPinning(): AppPinning {
  const { t } = useTranslation(["common", "apps"]);
  const { apps } = useNasAppCatalog();
  const pins = useAppPins();
  const photos = useNativeApps()?.photos;
  const rows = pins.map((pin) => {
    const app = findLiveApp(apps, pin.name);
    const image = app?.icon_image ?? "";
    const title = app ? titleOf(app) : (pin.displayName ?? pin.name);
    return {
      kind: "app" as const,
      key: pin.name,
      name: pin.name,
      title: apps && !app ? t("apps:pin.gone", { name: title }) : title,
      icon: iconOf(app?.icon_emoji ?? pin.iconEmoji ?? "", image),
      canOpen: true,
      pinnedAt: pin.pinnedAt,
    };
  });
  const album = photos?.pinned &&
    photos.installed && {
      kind: "native" as const,
      key: "native:photos",
      name: "photos",
      title: photos.display_name || t("apps:photos.name"),
      icon: iconOf(photos.icon_emoji, photos.icon_image, Images),
      canOpen: true,
      pinnedAt: Date.parse(photos.pinned_at) || 0,
    };
  return {
    entries: mergeSidebarPinnedEntries<PinnedEntry & { pinnedAt: number }>(rows, album ? [album] : []),
    unpin: ({ name }) => {
      const app = findLiveApp(apps, name);
      void (app ? setAppPinned(app, false) : forgetPin(name));
    },
    unpinPhotos: () => void setAlbumPinned(false),
  };
}

/** The newest first; of the same moment by their key. */
export const mergeSidebarPinnedEntries = <Entry extends { key: string; pinnedAt: number }>(
  rows: readonly Entry[],
  natives: readonly Entry[],
): Entry[] =>
  [...rows, ...natives].toSorted((a, b) => b.pinnedAt - a.pinnedAt || a.key.localeCompare(b.key)).slice(0, MOST_PINS);

const iconOf = (emoji: string, image: string, otherwise: LucideIcon = LayoutGrid): ReactNode => {
  if (image.startsWith("data:image/"))
    return createElement("img", { src: image, alt: "", className: "size-4 shrink-0 rounded-[4px] object-cover" });
  if (emoji)
    return createElement("span", { "aria-hidden": true, className: "w-4 text-center text-[0.8125rem]" }, emoji);
  return createElement(otherwise, { "aria-hidden": true });
};

export type GeneratedApp = Pick<DeviceApp, "name" | "display_name" | "state"> &
  Partial<Pick<DeviceApp, "owner" | "created_at">>;
const noApps: readonly GeneratedApp[] = [];
export const useGeneratedApps = (): readonly GeneratedApp[] => useNasAppCatalog().apps ?? noApps;

/** Opens the run page of an app. Its back button leads to where the user is now. */
export function useOpenGeneratedApp(): (name: string) => void {
  const navigate = useNavigate();
  const from = useLocation({ select: ({ href }) => href });
  const returnTo = safeReturnTo(wayBackTo(from));
  const search = returnTo === undefined ? {} : { from: returnTo };
  return (name) => void navigate({ to: "/workspace/apps/$appId", params: { appId: name }, search });
}

const PHOTOS = "/workspace/photos";
/** Opens the photos of the device. Their back button leads to where the user is now. */
export function useOpenNativePhotos(): () => void {
  const navigate = useNavigate();
  const { pathname, href } = useLocation();
  return () => {
    if (pathname !== PHOTOS) void navigate({ to: PHOTOS, search: { from: wayBackTo(href) } });
  };
}

export {
  setSidebarPinnedAppsCollapsed,
  useSidebarPinnedAppsCollapsed,
} from "#src/stores/device-apps/pinned-collapsed.ts";
