import { create } from "zustand";
import { snKey } from "#shared/device-serial.ts";
import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { listStoreQappCatalog, type StoreQappCatalogItem } from "#src/services/app-store/catalogue.ts";
import type { StoreAppInstallAttempt } from "#src/services/local-server/domains/installed-apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { getRegion, newestQuestion, SessionBoundaryError, sessionKey } from "#src/utils/session/index.ts";
import { installKey, setInstallMark, useInstallRegister } from "./register.ts";
import {
  fetchRecommendedAppsSources,
  readPersistedSources,
  type RecommendedAppsSources,
  writePersistedSources,
} from "./sources.ts";

type AppStore = {
  /** Whose store it is: region, sign-in and device. */
  scope: string;
  /** Null when nothing is known of it. */
  sources: RecommendedAppsSources | null;
  /** A reading has ended, well or badly. */
  settled: boolean;
  /** What users have made; undefined until it was read. */
  community: readonly StoreQappCatalogItem[] | undefined;
};
export const useAppStore = create<AppStore>(() => ({
  scope: "",
  sources: null,
  settled: false,
  community: undefined,
}));

export const scopeOf = (deviceSn: string): string => `${sessionKey()}:${snKey(deviceSn)}`;
/** A moment without the device changes nothing. */
export const isScopeNow = (scope: string): boolean => {
  const { result, targetSn } = useConnectionStore.getState();
  return scope === scopeOf(result?.deviceSn ?? targetSn ?? "");
};

const lastSources = new Map<string, RecommendedAppsSources>();
const loads = newestQuestion();

/** Shows what is known of a device's store until the answers come. */
export function enterStore(deviceSn: string): void {
  const scope = scopeOf(deviceSn);
  if (useAppStore.getState().scope === scope) return;
  const known = lastSources.get(scope) ?? readPersistedSources(getRegion(), deviceSn, getCurrentResolvedLanguage());
  useAppStore.setState({ scope, sources: known, settled: false, community: undefined });
}

/** Reads cloud and device again. Never fails. */
export const loadStore = (client: LocalServerClient): Promise<void> =>
  loads.ask(async (isNewest) => {
    const scope = scopeOf(client.deviceSn);
    enterStore(client.deviceSn);
    try {
      const sources = await fetchRecommendedAppsSources(client);
      if (!isNewest() || !isScopeNow(scope)) return;
      lastSources.set(scope, sources);
      writePersistedSources(getRegion(), client.deviceSn, getCurrentResolvedLanguage(), sources);
      useAppStore.setState({ scope, sources, settled: true });
      forgetFailedInstalls(client.deviceSn, sources);
    } catch (error) {
      if (!isNewest() || !isScopeNow(scope)) return;
      if (!(error instanceof SessionBoundaryError)) console.warn("[recommended-apps] load failed:", error);
      useAppStore.setState({ settled: true });
    }
  });

/** An app that is there now hasn't failed. */
function forgetFailedInstalls(deviceSn: string, { installed }: RecommendedAppsSources): void {
  const { installMarks } = useInstallRegister.getState();
  for (const { asset_id } of installed) {
    const key = installKey(deviceSn, asset_id);
    if (installMarks.get(key)?.kind === "failed") setInstallMark(key, null);
  }
}

/** What users have made, for the whole list. Without an answer the list does without it. */
export async function loadCommunityApps(): Promise<void> {
  const { scope } = useAppStore.getState();
  const found = await listStoreQappCatalog({ includeCommunity: true }).catch((error: unknown) => {
    console.warn("[recommended-apps] community apps can't be read:", error);
    return undefined;
  });
  if (found && useAppStore.getState().scope === scope) useAppStore.setState({ community: found.items });
}

const change = (work: (sources: RecommendedAppsSources) => Partial<RecommendedAppsSources>) =>
  useAppStore.setState(({ sources }) => (sources ? { sources: { ...sources, ...work(sources) } } : {}));

export const recordAttempt = (attempt: StoreAppInstallAttempt): void =>
  change(({ attempts }) => ({
    attempts: [attempt, ...attempts.filter(({ attempt_id }) => attempt_id !== attempt.attempt_id)],
  }));

/** The device has it; its list tells the rest in a moment. */
export const markInstalled = (assetId: string, slug: string, releaseId: string, version: string): void =>
  change(({ installed }) => ({
    installed: [
      ...installed.filter(({ asset_id }) => asset_id !== assetId),
      { asset_id: assetId, slug, release_id: releaseId, version },
    ],
  }));
