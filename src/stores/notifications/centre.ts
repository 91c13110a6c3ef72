import { create } from "zustand";
import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import {
  deleteNotification,
  getNotificationCounts,
  listNotifications,
  markAllNotificationsRead,
  markNotificationRead,
  subscribeNotificationsChanged,
} from "#src/services/notifications/feed.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { mergePage } from "#src/utils/paged-list/merge-page.ts";
import { standingNow, subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { hasNotificationCentre } from "#src/utils/notification-centre.ts";
import { withOlderOfChat } from "./same-chat.ts";

const PAGE_SIZE = 50;

type Centre = {
  isOpen: boolean;
  /** The newest first. */
  items: readonly ServerNotification[];
  total: number;
  /** Where the next page begins. */
  next: number;
  unread: number;
  isLoaded: boolean;
  loading: boolean;
  loadingMore: boolean;
  hasFailed: boolean;
  markingAllRead: boolean;
};
const nothing: Centre = {
  isOpen: false,
  items: [],
  total: 0,
  next: 0,
  unread: 0,
  isLoaded: false,
  loading: false,
  loadingMore: false,
  hasFailed: false,
  markingAllRead: false,
};

/** What the cloud has told the account of. */
export const useNotificationCentre = create<Centre>(() => nothing);
const { setState: set, getState: get } = useNotificationCentre;
const show = (change: Partial<Centre>) => set(change);
subscribeSessionEpochBoundary(() => set(nothing));

/** Only the newest load counts. */
let load = 0;
function newestLoad() {
  const own = load;
  return standingNow(() => load === own);
}
const keyOf = ({ id }: ServerNotification) => id;

/** Counts anew, so that a dot says what is true. */
export async function refreshUnread(): Promise<void> {
  if (!hasNotificationCentre() || !tokenStorage.hasSession()) return;
  const { take } = standingNow();
  const counts = await getNotificationCounts().catch(() => undefined);
  take(counts, (known) => known && set({ unread: known.unread_count }));
}
const countAnew = oneAtATime(refreshUnread, 500);
subscribeNotificationsChanged(() => countAnew(""));

/** The newest page. What was loaded beyond it goes, for it may have moved. */
async function refresh(): Promise<void> {
  load += 1;
  const { take } = newestLoad();
  set({ loading: true, loadingMore: false, hasFailed: false });
  try {
    const { items, total, received } = await listNotifications({ limit: PAGE_SIZE });
    take({ items, total, next: received, isLoaded: true, loading: false }, show);
  } catch (error) {
    console.warn("[notifications] loading failed:", error);
    take({ hasFailed: true, loading: false }, show);
  }
  void refreshUnread();
}

async function loadMore(): Promise<void> {
  const { loading, loadingMore, next, total, isLoaded } = get();
  if (!isLoaded || loading || loadingMore || next >= total) return;
  const { take } = newestLoad();
  set({ loadingMore: true });
  const page = await listNotifications({ limit: PAGE_SIZE, offset: next }).catch(() => undefined);
  take(page, (more) => {
    const items = more ? mergePage(get().items, more.items, keyOf) : get().items;
    // An empty page is the end, whatever was counted.
    const known = more && { total: more.received ? more.total : get().next, next: get().next + more.received };
    set({ loadingMore: false, items, ...known });
  });
}

const change = (id: string, more: Partial<ServerNotification>) =>
  set(({ items }) => ({ items: items.map((one) => (one.id === id ? { ...one, ...more } : one)) }));

async function markOneRead({ id, read_at: before = null }: ServerNotification): Promise<void> {
  if (before) return;
  const { take } = standingNow();
  change(id, { read_at: new Date().toISOString() });
  try {
    await markNotificationRead(id);
  } catch (error) {
    take({ read_at: before }, (unread) => change(id, unread));
    throw error;
  }
}

/** Whoever has read the newest word of a chat needs no older ones. */
async function markReadNotice(notice: ServerNotification): Promise<void> {
  await Promise.all(withOlderOfChat(notice, get().items).map(markOneRead));
}

async function markAllRead(): Promise<void> {
  if (get().markingAllRead) return;
  const { take } = standingNow();
  set({ markingAllRead: true });
  try {
    await markAllNotificationsRead();
    const now = new Date().toISOString();
    take(now, () => set(({ items }) => ({ items: items.map((one) => ({ ...one, read_at: one.read_at ?? now })) })));
  } finally {
    take({ markingAllRead: false }, show);
  }
}

/** Gone at once. When the cloud keeps it, it comes back to its place. */
async function removeOne({ id }: ServerNotification): Promise<void> {
  const { take } = newestLoad();
  const { items, next, total } = get();
  const at = items.findIndex((one) => one.id === id);
  const gone = items[at];
  if (!gone) return;
  set({ items: items.toSpliced(at, 1), next: next - 1, total: total - 1 });
  try {
    await deleteNotification(id);
  } catch (error) {
    take(gone, () =>
      set((now) => ({ items: now.items.toSpliced(at, 0, gone), next: now.next + 1, total: now.total + 1 })),
    );
    throw error;
  }
}

async function remove(notice: ServerNotification): Promise<void> {
  await Promise.all(withOlderOfChat(notice, get().items).map(removeOne));
}

export const notificationCentre = { refresh, loadMore, markReadNotice, markAllRead, remove };
