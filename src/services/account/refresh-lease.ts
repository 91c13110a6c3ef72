import { desktop } from "#src/utils/desktop.ts";

const AUTH_REFRESH_LOCK = "morvane-auth-refresh";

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
  return locks ? locks.request(AUTH_REFRESH_LOCK, operation) : operation();
}
