import { useSyncExternalStore } from "react";
import type { AppPlatformPending } from "#src/services/apps/platform-actions.ts";
import { Listeners } from "#shared/listeners.ts";

export type AppPlatformPendingCounts = ReadonlyMap<string, number>;

const none: AppPlatformPendingCounts = new Map();
let published = { deviceSn: "", counts: none };
const changes = new Listeners();

/** How many questions of each app wait for the owner. */
export function publishAppPlatformPendingCounts(
  deviceSn: string,
  open: readonly Pick<AppPlatformPending, "app">[],
): void {
  const counts = new Map<string, number>();
  for (const { app } of open) counts.set(app, (counts.get(app) ?? 0) + 1);
  const before = published.counts;
  const isSame = counts.size === before.size && [...counts].every(([app, count]) => before.get(app) === count);
  if (isSame && published.deviceSn === deviceSn) return;
  published = { deviceSn, counts: counts.size ? counts : none };
  changes.tell();
}

const subscribe = (changed: () => void) => changes.add(changed);

export const useAppPlatformPendingCounts = (): AppPlatformPendingCounts =>
  useSyncExternalStore(subscribe, () => published.counts);
