import { cloudNow } from "#src/utils/qcap/index.ts";
import { deleteNotification, listNotifications } from "./feed.ts";

const CLEAR_PAGE_SIZE = 100;
const CLEAR_DELETE_CONCURRENCY = 6;

/** All that the feed had at that time. What comes meanwhile stays. */
export async function collectServerNotificationIdsForClear(
  cutoffMs: number,
  isStale: () => boolean,
): Promise<string[]> {
  const ids = new Set<string>();
  for (let offset = 0; ;) {
    if (isStale()) return [];
    const { items, received } = await listNotifications({ limit: CLEAR_PAGE_SIZE, offset });
    for (const { id, created_at } of items) if (Date.parse(created_at ?? "") <= cutoffMs) ids.add(id);
    if (received < CLEAR_PAGE_SIZE) return isStale() ? [] : [...ids];
    offset += received;
  }
}

/** A few at a time. One that fails doesn't hold up the others. */
export async function deleteNotificationsInBatches(ids: readonly string[], isStale: () => boolean): Promise<void> {
  let failed = 0;
  for (let from = 0; from < ids.length; from += CLEAR_DELETE_CONCURRENCY) {
    if (isStale()) return;
    const batch = ids.slice(from, from + CLEAR_DELETE_CONCURRENCY);
    const ends = await Promise.allSettled(batch.map(deleteNotification));
    failed += ends.filter(({ status }) => status === "rejected").length;
  }
  if (failed) throw new Error(`Failed to delete ${failed} of ${ids.length} notifications`);
}

export async function clearServerNotifications(isStale: () => boolean): Promise<void> {
  await deleteNotificationsInBatches(await collectServerNotificationIdsForClear(cloudNow(), isStale), isStale);
}
