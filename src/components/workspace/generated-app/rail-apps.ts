import { useLocation, useNavigate } from "@tanstack/react-router";
import { createElement, type ReactNode } from "react";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { titleOf, useNasAppCatalog } from "#src/stores/device-apps/catalog.ts";
import { safeReturnTo } from "./return-to.ts";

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
export function useSidebarAppPinning(): AppPinning {
  const { apps = [], reload } = useNasAppCatalog();
  const pinned = apps.filter((app) => app.is_pinned && app.state !== "recycled");
  return {
    entries: pinned
      .toSorted((a, b) => a.pinned_at.localeCompare(b.pinned_at))
      .map((app) => ({
        kind: "app",
        key: app.name,
        name: app.name,
        title: titleOf(app),
        icon: createElement("span", { "aria-hidden": true }, app.icon_emoji),
        canOpen: true,
      })),
    unpin: ({ name }) =>
      void getCurrentLocalServerClient()
        ?.setNasAppPinned(name, false)
        .catch(() => {})
        .finally(() => void reload()),
    unpinPhotos: () => {},
  };
}

export type GeneratedApp = Pick<DeviceApp, "name" | "display_name" | "state"> &
  Partial<Pick<DeviceApp, "owner" | "created_at">>;
const noApps: readonly GeneratedApp[] = [];
export const useGeneratedApps = (): readonly GeneratedApp[] => useNasAppCatalog().apps ?? noApps;

/** Opens the run page of an app. Its back button leads to where the user is now. */
export function useOpenGeneratedApp(): (name: string) => void {
  const navigate = useNavigate();
  const from = useLocation({ select: ({ href }) => href });
  const returnTo = safeReturnTo(from);
  const search = returnTo === undefined ? {} : { from: returnTo };
  return (name) => void navigate({ to: "/workspace/apps/$appId", params: { appId: name }, search });
}
export const useOpenNativePhotos = () => () => {};
export const useSidebarPinnedAppsCollapsed = (_deviceSn: string, _subject: string): boolean => false;
export const setSidebarPinnedAppsCollapsed = (_deviceSn: string, _subject: string, _collapsed: boolean): void => {};
