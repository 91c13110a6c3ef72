import type { StoreAppInstallAttempt } from "#src/services/local-server/domains/installed-apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { createWatchClock, type Patience } from "./watch-clock.ts";

export const STORE_QAPP_PROGRESS_TIMEOUT_MS = 5 * 60_000;
export const STORE_QAPP_WATCH_LIMIT_MS = 2 * 3_600_000;

/** The device couldn't install the app. Its own words are for the log only. */
export class StoreQappInstallFailedError extends Error {
  override readonly name = "StoreQappInstallFailedError";
  readonly assetId: string;
  readonly code: string;
  readonly deviceMessage: string | undefined;

  constructor(assetId: string, code: string, deviceMessage?: string) {
    const known = code || "unknown";
    super(`store qapp ${assetId} install failed on the device: ${known}${deviceMessage ? ` (${deviceMessage})` : ""}`);
    this.assetId = assetId;
    this.code = known;
    this.deviceMessage = deviceMessage;
  }
}

export const isStoreQappInstallActive = ({ status }: Pick<StoreAppInstallAttempt, "status">): boolean =>
  status === "pending" || status === "running";

const timeOf = ({ updated_at, started_at }: StoreAppInstallAttempt) =>
  Date.parse(updated_at) || Date.parse(started_at) || 0;

export function latestStoreQappInstall(
  attempts: readonly StoreAppInstallAttempt[],
  assetId: string,
): StoreAppInstallAttempt | null {
  let newest: StoreAppInstallAttempt | null = null;
  for (const attempt of attempts)
    if (attempt.asset_id === assetId && (!newest || timeOf(attempt) > timeOf(newest))) newest = attempt;
  return newest;
}
export const latestActiveStoreQappInstall = (attempts: readonly StoreAppInstallAttempt[], assetId: string) =>
  latestStoreQappInstall(attempts.filter(isStoreQappInstallActive), assetId);

export type DeviceLists = Pick<LocalServerClient, "listInstalledStoreQapps" | "listStoreQappInstalls">;
export type WatchSettings = {
  timeoutMs?: number;
  pollIntervalMs?: number;
  slowPollIntervalMs?: number;
  fastWindowMs?: number;
  patience?: Patience | undefined;
  isOnHold?: () => boolean;
};
type WatchOptions = WatchSettings & {
  client: DeviceLists;
  assetId: string;
  /** Without one it is the attempt that runs. */
  attemptId?: string | undefined;
  /** False for devices that don't tell of their attempts. */
  progress?: boolean;
  onProgress?: ((attempt: StoreAppInstallAttempt) => void) | undefined;
  isCurrent?: (() => boolean) | undefined;
};

export type InstallResult = { status: "installed"; slug: string } | { status: "pending" };
export type UpdateResult =
  | { status: "updated"; slug: string; version: string }
  | { status: "pending" }
  | { status: "failed"; reason: string; errorCode?: string };

type Seen = {
  attempt: StoreAppInstallAttempt | undefined;
  installed: Awaited<ReturnType<DeviceLists["listInstalledStoreQapps"]>>[number] | undefined;
};

/** Looks at the device until `settle` has an answer. A device that is away for a moment is looked at again. */
async function watch<Result>(
  { client, assetId, attemptId, progress = true, onProgress, isCurrent, ...settings }: WatchOptions,
  settle: (seen: Seen) => Result | undefined,
): Promise<Result | { status: "pending" }> {
  const clock = createWatchClock({
    timeoutMs: settings.timeoutMs ?? STORE_QAPP_PROGRESS_TIMEOUT_MS,
    fastWindowMs: settings.fastWindowMs ?? 60_000,
    fastPollMs: settings.pollIntervalMs ?? 2000,
    slowPollMs: settings.slowPollIntervalMs ?? 5000,
    patience: settings.patience,
    isOnHold: settings.isOnHold,
  });
  const requireCurrent = () => {
    if (isCurrent?.() === false) throw new SessionBoundaryError();
  };
  let followed = attemptId || undefined;
  for (;;) {
    requireCurrent();
    if (!clock.holding()) {
      const seen = await look(client, assetId, followed, progress);
      requireCurrent();
      if (seen?.attempt) {
        followed = seen.attempt.attempt_id;
        onProgress?.(seen.attempt);
      }
      const result = seen && settle(seen);
      if (result !== undefined) return result;
    }
    const delay = clock.nextDelay();
    if (delay === null) return { status: "pending" };
    await pause(delay);
  }
}

async function look(
  client: DeviceLists,
  assetId: string,
  followed: string | undefined,
  progress: boolean,
): Promise<Seen | undefined> {
  try {
    const attempts = progress ? await client.listStoreQappInstalls() : [];
    const attempt = followed
      ? attempts.find(({ attempt_id }) => attempt_id === followed)
      : (latestActiveStoreQappInstall(attempts, assetId) ?? undefined);
    const installed = (await client.listInstalledStoreQapps()).find(({ asset_id }) => asset_id === assetId);
    return { attempt, installed };
  } catch {
    return undefined;
  }
}

const hasFailed = ({ status }: StoreAppInstallAttempt) => status === "failed" || status === "cancelled";

export const watchStoreQappInstall = (options: WatchOptions): Promise<InstallResult> =>
  watch<InstallResult>(options, ({ attempt, installed }) => {
    if (attempt && hasFailed(attempt))
      throw new StoreQappInstallFailedError(options.assetId, attempt.error_code ?? "", attempt.error_message);
    // An app that is just being unpacked may be in the list already.
    const isDone = installed && (!attempt || attempt.status === "succeeded");
    return isDone ? { status: "installed", slug: installed.slug } : undefined;
  });

export const watchStoreQappUpdate = ({
  toReleaseId,
  ...options
}: WatchOptions & { toReleaseId: string }): Promise<UpdateResult> =>
  watch<UpdateResult>(options, ({ attempt, installed }) => {
    if (attempt && hasFailed(attempt))
      return { status: "failed", reason: "update_failed", errorCode: attempt.error_code || "unknown" };
    const isDone = installed?.release_id === toReleaseId && (!attempt || attempt.status === "succeeded");
    return isDone ? { status: "updated", slug: installed.slug, version: installed.version } : undefined;
  });
