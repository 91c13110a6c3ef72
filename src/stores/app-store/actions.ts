import { t } from "#src/i18n/apps.ts";
import { installStoreQapp, updateStoreQapp } from "#src/services/app-store/run.ts";
import {
  type InstallResult,
  latestActiveStoreQappInstall,
  STORE_QAPP_PROGRESS_TIMEOUT_MS,
  STORE_QAPP_WATCH_LIMIT_MS,
  StoreQappInstallFailedError,
  type UpdateResult,
  watchStoreQappInstall,
  watchStoreQappUpdate,
  type WatchSettings,
} from "#src/services/app-store/watch.ts";
import type { StoreAppInstallAttempt } from "#src/services/local-server/domains/installed-apps.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { reloadNasApps } from "#src/stores/device-apps/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { installKey, installStateOf, setInstalling, setInstallMark, useInstallRegister } from "./register.ts";
import { isScopeNow, loadStore, markInstalled, recordAttempt, scopeOf, useAppStore } from "./store.ts";
import type { StoreCard } from "./sources.ts";

export type InstallOutcome = "skipped" | "installed" | "pending" | "failed";
export type UpdateRefusal = "needs_confirmation" | "blocked_busy" | "blocked_migration" | "blocked_not_installed";
export type UpdateOutcome = "skipped" | "updated" | "pending" | "failed" | UpdateRefusal;

const expiredAttempts = new Set<string>();
/** What is followed for a page, with whether that page is still there. */
const followedFor = new Map<string, () => boolean>();
const watchStarts = new Map<string, number>();
/** One attempt is followed only so long, however often the page is opened. */
function rememberWatchStart(deviceSn: string, attemptId: string, now: number): number {
  const key = installKey(deviceSn, attemptId);
  const first = watchStarts.get(key) ?? now;
  watchStarts.set(key, first);
  return first;
}

export const isFirmwareUpgrading = (): boolean =>
  useDeviceOtaStore.getState().isUpgrading(getCurrentLocalServerClient()?.deviceSn ?? "");

const REASONS = {
  download_failed: "downloadFailed",
  download_expired: "downloadExpired",
  hash_mismatch: "hashMismatch",
  disk_full: "diskFull",
  import_failed: "importFailed",
} as const;
/** Never the device's own words. */
export const installErrorReason = (code: string): string =>
  t(`apps:store.installError.${Object.hasOwn(REASONS, code) ? REASONS[code as keyof typeof REASONS] : "unknown"}`);

const REFUSALS: Readonly<Record<string, UpdateRefusal>> = {
  customized: "needs_confirmation",
  app_busy: "blocked_busy",
  migration_running: "blocked_migration",
};
const refusalTexts = {
  needs_confirmation: "apps:store.updateNeedsConfirmation",
  blocked_busy: "apps:store.updateBlockedBusy",
  blocked_migration: "apps:store.updateBlockedMigration",
  blocked_not_installed: "apps:store.updateBlockedNotInstalled",
} as const;

export const percentOf = ({ stage, bytes_done: done, bytes_total: total }: StoreAppInstallAttempt): number | null =>
  stage === "downloading" && total > 0 ? Math.min(Math.floor((100 * done) / total), 100) : null;

const patientSelfWatch = (onStillRunning: () => void): WatchSettings => ({
  timeoutMs: STORE_QAPP_PROGRESS_TIMEOUT_MS,
  patience: { limitMs: STORE_QAPP_WATCH_LIMIT_MS, onStillRunning },
  isOnHold: isFirmwareUpgrading,
});
const stillRunning = (name: string) => () => tellUser("info", t("apps:store.stillRunning", { name }));

/** What a run needs, or nothing when this app can't be begun now. */
function begin(item: StoreCard, operation: "install" | "update") {
  const client = getCurrentLocalServerClient();
  const { sources } = useAppStore.getState();
  if (!client || !sources?.supported || !sources.arch || isFirmwareUpgrading()) return undefined;
  const key = installKey(client.deviceSn, item.key);
  if (installStateOf(key) || latestActiveStoreQappInstall(sources.attempts, item.key)) return undefined;
  const scope = scopeOf(client.deviceSn);
  const started = Date.now();
  let lastAttempt: string | undefined;
  setInstalling(key, { percent: null, operation });
  return {
    client,
    sources,
    key,
    scope,
    name: item.qapp.name || item.qapp.slug,
    isCurrent: () => isScopeNow(scope),
    onProgress: (attempt: StoreAppInstallAttempt) => {
      lastAttempt = attempt.attempt_id;
      rememberWatchStart(client.deviceSn, attempt.attempt_id, started);
      recordAttempt(attempt);
      setInstalling(key, { percent: percentOf(attempt), operation });
    },
    /** Answers how far it had come. */
    end: (isPending: boolean): number | null => {
      const percent = installStateOf(key)?.percent ?? null;
      setInstalling(key, null);
      if (isPending && lastAttempt) expiredAttempts.add(installKey(client.deviceSn, lastAttempt));
      return percent;
    },
  };
}

/** The app that the user has asked for last. Only that one opens by itself. */
let latestAsked = "";
export const isLatestAsked = (key: string): boolean => latestAsked === key;

export async function installRecommendedApp(item: StoreCard): Promise<InstallOutcome> {
  if (item.installedSlug !== undefined) return "skipped";
  const run = begin(item, "install");
  if (!run) return "skipped";
  latestAsked = item.key;
  setInstallMark(run.key, null);
  const { client, sources, name, isCurrent, onProgress } = run;
  const result = await installStoreQapp({
    client,
    assetId: item.key,
    arch: sources.arch,
    progress: sources.progress,
    onProgress,
    isCurrent,
    ...patientSelfWatch(stillRunning(name)),
  }).catch(failure);
  const percent = run.end("status" in result && result.status === "pending");
  return settle(run.scope, item.key, result, { key: run.key, percent, name, release: item.qapp, isOwn: true });
}

type Failure = { error: unknown };
const failure = (error: unknown): Failure => ({ error });

let looking = Promise.resolve();
/** The lists tell in the end what is there. */
function lookAgain(): Promise<void> {
  const client = getCurrentLocalServerClient();
  const read = async () => {
    if (client) await Promise.all([loadStore(client), reloadNasApps(client)]);
  };
  looking = read();
  return looking;
}

/** Under which name the device has an app of the store, once its lists have been read again. */
export async function listedName(assetId: string): Promise<string | undefined> {
  await looking;
  return useAppStore.getState().sources?.installed.find(({ asset_id }) => asset_id === assetId)?.slug;
}

type Settling = {
  key: string;
  percent: number | null;
  name: string;
  release: { release_id: string; version: string };
  /** The user has begun it here. What is only followed says nothing but what the device reports. */
  isOwn: boolean;
};

function settle(scope: string, assetId: string, result: InstallResult | Failure, of: Settling): InstallOutcome {
  const { key, percent, name, release, isOwn } = of;
  if (!isScopeNow(scope) || ("error" in result && result.error instanceof SessionBoundaryError)) return "skipped";
  let outcome: InstallOutcome = "failed";
  if ("error" in result) {
    const { error } = result;
    const isDevices = error instanceof StoreQappInstallFailedError;
    console.warn(`[recommended-apps] install failed${isDevices ? " on the device" : ""}:`, error);
    if (isDevices) tellUser("error", t("apps:store.installFailedReason", { reason: installErrorReason(error.code) }));
    else if (isOwn) tellUser("error", t("apps:store.installFailed"));
    setInstallMark(key, isDevices || isOwn ? { kind: "failed" } : null);
  } else if (result.status === "installed") {
    markInstalled(assetId, result.slug, release.release_id, release.version);
    setInstallMark(key, { kind: "installed", slug: result.slug, percent });
    outcome = "installed";
  } else {
    if (isOwn) tellUser("info", t("apps:store.installTimedOut", { name }));
    setInstallMark(key, null);
    outcome = "pending";
  }
  void lookAgain().then(() => {
    // Its own row in the list has taken over.
    if (useInstallRegister.getState().installMarks.get(key)?.kind === "installed") setInstallMark(key, null);
    return undefined;
  });
  return outcome;
}

/** Answers a refusal where only the user can say how to go on. */
export async function updateRecommendedApp(
  item: StoreCard,
  { confirmCustomized }: { confirmCustomized?: boolean } = {},
): Promise<UpdateOutcome> {
  const { update } = item;
  if (item.installedSlug === undefined || !update) return "skipped";
  const run = begin(item, "update");
  if (!run) return "skipped";
  const { client, sources, name, isCurrent, onProgress } = run;
  const result = await updateStoreQapp({
    client,
    assetId: item.key,
    arch: sources.arch,
    toReleaseId: update.toReleaseId,
    toVersion: update.toVersion,
    fromReleaseId: update.fromReleaseId,
    confirmCustomized: confirmCustomized === true,
    onProgress,
    isCurrent,
    ...patientSelfWatch(stillRunning(name)),
  }).catch(failure);
  run.end("status" in result && result.status === "pending");
  return settleUpdate(run.scope, item.key, result, { name, ...update, isOwn: true });
}

type UpdateSettling = { name: string; toReleaseId: string; toVersion: string; isOwn: boolean };

function settleUpdate(
  scope: string,
  assetId: string,
  result: UpdateResult | Failure,
  { name, toReleaseId, toVersion, isOwn }: UpdateSettling,
): UpdateOutcome {
  if (!isScopeNow(scope) || ("error" in result && result.error instanceof SessionBoundaryError)) return "skipped";
  void lookAgain();
  const tell = (kind: "info" | "error" | "success", text: string) => isOwn && tellUser(kind, text);
  if ("error" in result) {
    console.warn("[recommended-apps] update failed:", result.error);
    tell("error", t("apps:store.updateFailed"));
    return "failed";
  }
  if (result.status === "updated") {
    const version = result.version || toVersion;
    markInstalled(assetId, result.slug, toReleaseId, version);
    tell(
      "success",
      version ? t("apps:store.updateSucceeded", { name, version }) : t("apps:store.updateDone", { name }),
    );
    return "updated";
  }
  if (result.status === "pending") {
    tell("info", t("apps:store.updateTimedOut", { name }));
    return "pending";
  }
  const { reason, errorCode = "unknown" } = result;
  const isDevices = reason === "update_failed";
  const refusal = reason === "not_installed" ? "blocked_not_installed" : isDevices ? REFUSALS[errorCode] : undefined;
  console.warn("[recommended-apps] update refused:", isDevices ? errorCode : reason);
  if (refusal) {
    // Whoever has begun it here is asked.
    if (!isOwn || refusal !== "needs_confirmation")
      tellUser(refusal === "needs_confirmation" ? "info" : "error", t(refusalTexts[refusal]));
    return refusal;
  }
  if (isDevices && errorCode === "release_changed") tellUser("info", t("apps:store.updateReleaseChanged"));
  else if (isDevices) tellUser("error", t("apps:store.updateFailedReason", { reason: installErrorReason(errorCode) }));
  else if (reason === "release_changed") tell("info", t("apps:store.updateReleaseChanged"));
  else if (reason === "unavailable") tell("info", t("apps:store.updateUnavailable"));
  else tell("error", t("apps:store.updateFailed"));
  return "failed";
}

/** The device is at an app that was begun earlier, or elsewhere. Its card shows that as long as the page is open. */
export function followDeviceAttempt(attempt: StoreAppInstallAttempt, isShown: () => boolean): void {
  const client = getCurrentLocalServerClient();
  const { sources } = useAppStore.getState();
  if (!client || !sources?.progress) return;
  const { asset_id: assetId, attempt_id: attemptId, release_id: toReleaseId } = attempt;
  const key = installKey(client.deviceSn, assetId);
  const attemptKey = installKey(client.deviceSn, attemptId);
  // Whoever comes back before the next look at the device goes on where they were.
  if (followedFor.has(attemptKey)) followedFor.set(attemptKey, isShown);
  if (installStateOf(key) || expiredAttempts.has(attemptKey)) return;
  const now = Date.now();
  const first = rememberWatchStart(client.deviceSn, attemptId, now);
  const limitMs = first + STORE_QAPP_WATCH_LIMIT_MS - now;
  if (limitMs <= 0) return void expiredAttempts.add(attemptKey);

  followedFor.set(attemptKey, isShown);
  const scope = scopeOf(client.deviceSn);
  const operation = attempt.operation === "update" ? "update" : "install";
  setInstalling(key, { percent: percentOf(attempt), operation });
  const options = {
    client,
    assetId,
    attemptId,
    onProgress: (seen: StoreAppInstallAttempt) => {
      recordAttempt(seen);
      setInstalling(key, { percent: percentOf(seen), operation });
    },
    isCurrent: () => followedFor.get(attemptKey)?.() === true && isScopeNow(scope),
    timeoutMs: Math.max(0, first + STORE_QAPP_PROGRESS_TIMEOUT_MS - now),
    patience: { limitMs },
    isOnHold: isFirmwareUpgrading,
  };
  const end = (result: InstallResult | UpdateResult | Failure) => {
    const percent = installStateOf(key)?.percent ?? null;
    followedFor.delete(attemptKey);
    setInstalling(key, null);
    if ("status" in result && result.status === "pending") expiredAttempts.add(attemptKey);
    return percent;
  };
  const release = { release_id: toReleaseId, version: "" };
  const run = async () => {
    if (operation === "update") {
      const result = await watchStoreQappUpdate({ ...options, toReleaseId }).catch(failure);
      end(result);
      settleUpdate(scope, assetId, result, { name: "", toReleaseId, toVersion: "", isOwn: false });
    } else {
      setInstallMark(key, null);
      const result = await watchStoreQappInstall(options).catch(failure);
      const percent = end(result);
      settle(scope, assetId, result, { key, percent, name: "", release, isOwn: false });
    }
  };
  void run();
}
