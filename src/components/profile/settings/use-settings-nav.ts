import { useLocation, useRouter } from "@tanstack/react-router";
import { createContext, useContext, useMemo } from "react";
import { openFeedback } from "#src/components/feedback/open-feedback.ts";
import {
  parseWorkspaceSearch,
  searchWithoutSettings,
  searchWithSettings,
  type WorkspaceSearch,
} from "#src/utils/settings/search.ts";
import { DEFAULT_SETTINGS_SECTION, type RequestedSection, type SettingsExtra } from "#src/utils/settings/sections.ts";

type Search = Record<string, unknown>;
type Navigate = (to: { to: "."; replace: boolean; search: (current: Search) => Search }) => Promise<void>;
export type OpenSettings = (section?: RequestedSection, extra?: SettingsExtra, options?: { replace?: boolean }) => void;

/** Opens settings over the page on show, for code that only has a way to navigate. */
export const createSettingsOpener =
  (navigate: Navigate): OpenSettings =>
  (section = DEFAULT_SETTINGS_SECTION, extra = {}, { replace = false } = {}) => {
    if (section === "help-submit") openFeedback();
    else void navigate({ to: ".", replace, search: (current) => searchWithSettings(current, section, extra) });
  };

/** What the sheet with the settings shows. While it closes the address is another one already. */
export const SheetSearchContext = createContext<WorkspaceSearch | undefined>(undefined);

/** What the address says about settings. A page of them hears only what its own sheet shows. */
export function useSettingsSearch(): WorkspaceSearch {
  const current = useLocation({ select: ({ search }) => parseWorkspaceSearch(search), structuralSharing: true });
  return useContext(SheetSearchContext) ?? current;
}

export type SettingsNav = {
  openSettings: OpenSettings;
  gotoSection: OpenSettings;
  closeSettings: () => void;
  back: (fallback?: RequestedSection, extra?: SettingsExtra) => void;
  /** What is open now: work that ends later leads nobody away who has gone on meanwhile. */
  searchNow: () => WorkspaceSearch;
};

/** Moves between the pages of the settings. The page behind them stays as it is. */
export function useSettingsNav(): SettingsNav {
  const router = useRouter();
  return useMemo(() => {
    const openSettings = createSettingsOpener((to) => router.navigate(to));
    return {
      openSettings,
      gotoSection: openSettings,
      closeSettings() {
        const { connectorReturnTo } = parseWorkspaceSearch(router.latestLocation.search);
        if (connectorReturnTo) router.history.replace(connectorReturnTo);
        else void router.navigate({ to: ".", search: (current: Search) => searchWithoutSettings(current) });
      },
      back(fallback, extra) {
        if (router.history.canGoBack()) router.history.back();
        else openSettings(fallback, extra);
      },
      searchNow: () => parseWorkspaceSearch(router.latestLocation.search),
    };
  }, [router]);
}
