import type { ReactNode } from "react";

/** An app, or a page of the application itself, that the user pinned to the rail. */
export type PinnedEntry = {
  kind: "app" | "native";
  key: string;
  name: string;
  title: string;
  icon: ReactNode;
  canOpen: boolean;
};

/** Apps can't be opened yet, so none can be pinned either. */
export const canOpenGeneratedApps = (): boolean => false;
/** Unknown until the device has been asked. */
export const useNasAppsSupported = (): boolean | undefined => undefined;

type AppPinning = {
  entries: readonly PinnedEntry[];
  unpin: (entry: PinnedEntry) => void;
  unpinPhotos: () => void;
};
const nothingPinned: AppPinning = { entries: [], unpin: () => {}, unpinPhotos: () => {} };
export const useSidebarAppPinning = (): AppPinning => nothingPinned;

/** An app that an agent has made, as the device lists it. */
export type GeneratedApp = {
  name: string;
  display_name: string;
  /** "agent:" and the agent's id. */
  owner?: string;
  state: string;
  created_at?: string;
};
const noApps: readonly GeneratedApp[] = [];
export const useGeneratedApps = (): readonly GeneratedApp[] => noApps;

export const useOpenGeneratedApp = () => (_name: string) => {};
export const useOpenNativePhotos = () => () => {};
export const useSidebarPinnedAppsCollapsed = (_deviceSn: string, _subject: string): boolean => false;
export const setSidebarPinnedAppsCollapsed = (_deviceSn: string, _subject: string, _collapsed: boolean): void => {};
