import { create } from "zustand";
import type { DesktopNotificationPreference } from "#shared/notifications/notice.ts";
import {
  listNotificationPreferences,
  notificationPreferences,
  updateNotificationPreferences,
} from "#src/services/notifications/preferences.ts";
import {
  newestQuestion,
  readOwnedRecord,
  standingNow,
  subscribeSessionEpochBoundary,
  tokenStorage,
  writeOwnedRecord,
} from "#src/utils/session/index.ts";
import { windowChannel } from "#src/utils/window-channel.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

export type Wishes = readonly DesktopNotificationPreference[];

/** What the account wants to hear of. The last known hold until new ones come, also after a restart. */
export const useWishes = create<{ items: Wishes | undefined; hasFailed: boolean }>(() => ({
  items: kept(),
  hasFailed: false,
}));
function kept(): Wishes | undefined {
  return notificationPreferences(readOwnedRecord(STORAGE_KEYS.notificationPreferences));
}
subscribeSessionEpochBoundary(() => useWishes.setState({ items: kept(), hasFailed: false }));

/** After a change they have an older answer. */
const loads = newestQuestion();

/** They come along, because what another window has stored may arrive later than its word. */
const otherWindows = windowChannel<{ owner: string | undefined; items: Wishes }>("morvane:notification-wishes");

function become(items: Wishes): void {
  writeOwnedRecord(STORAGE_KEYS.notificationPreferences, items);
  useWishes.setState({ items, hasFailed: false });
}

/** Answers whether they are known now. */
export const loadWishes = (): Promise<boolean> =>
  loads.ask(async (isNewest) => {
    const { isOver } = standingNow();
    const items = await listNotificationPreferences().catch(() => undefined);
    if (isOver()) return false;
    if (!isNewest()) return true;
    if (items) become(items);
    else useWishes.setState({ hasFailed: true });
    return items !== undefined;
  });

const isSame = (one: Wishes[number], other: Wishes[number]) =>
  one.category === other.category && one.channel === other.channel && one.kind === other.kind;

export async function changeWishes(rows: Wishes): Promise<void> {
  const { check } = standingNow();
  const saved = await updateNotificationPreferences(rows).catch(async (error: unknown) => {
    // The answer may be lost, and the work done.
    const now = (await listNotificationPreferences().catch(() => undefined)) ?? [];
    if (rows.every((row) => now.some((one) => isSame(one, row) && one.enabled === row.enabled))) return now;
    throw error;
  });
  check();
  loads.drop();
  become(saved);
  otherWindows.tell({ owner: tokenStorage.getUserSub(), items: saved });
}

/** What is switched in another window holds here at once. */
export const followOtherWishes = (): (() => void) =>
  otherWindows.hear(({ owner, items }) => {
    if (owner === undefined || owner !== tokenStorage.getUserSub()) return;
    loads.drop();
    useWishes.setState({ items, hasFailed: false });
  });
