import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

const AUTH_REFRESH_LOCK = "morvane-auth-refresh";
const STORAGE_DELAY_MS = 100;

/**
 * One window at a time exchanges refresh tokens: each works only once, so a second use would look like a dead
 * session. Not re-entrant.
 */
export async function withRefreshLease<T>(operation: () => Promise<T>): Promise<T> {
  const host = desktop()?.auth;
  if (host?.acquireRefreshLock) {
    const lease = await host.acquireRefreshLock();
    try {
      return await operation();
    } finally {
      host
        .releaseRefreshLock?.(lease)
        .catch((error: unknown) => console.warn("[iam] failed to release desktop auth refresh lock", error));
    }
  }
  // Missing in an insecure context.
  const locks = globalThis.navigator?.locks as LockManager | undefined;
  return locks ? withBrowserLock(locks, operation) : operation();
}

/** A browser shows other windows what was stored a moment later, so the lock is passed on later still. */
function withBrowserLock<T>(locks: LockManager, operation: () => Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const hold = async () => {
      const before = refreshTokens();
      await operation().then(resolve, reject);
      if (refreshTokens() !== before) await pause(STORAGE_DELAY_MS);
    };
    locks.request(AUTH_REFRESH_LOCK, hold).catch(reject);
  });
}

const refreshTokens = () => `${tokenStorage.getRefreshToken()} ${tokenStorage.getAiRefreshToken()}`;
