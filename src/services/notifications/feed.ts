import {
  notificationPage,
  type ServerNotification,
  serverNotification,
} from "#shared/notifications/server-notification.ts";
import { isRecord } from "#shared/readers.ts";
import { Listeners } from "#shared/listeners.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { ApiError, request, type RequestOptions } from "../account/cloud-request.ts";
import { ensureAiCloudSession } from "../account/index.ts";
import { settledIf } from "../local-server/settled.ts";

const FEED = "/v1/api/notifications";
const USUAL_LIMIT = 20;

/** Asks the account's feed. Fails before anything is sent when the account has changed or has no AI services. */
export async function notificationRequest(path: string, options: RequestOptions = {}): Promise<unknown> {
  const { isOver } = standingNow();
  if (!(await ensureAiCloudSession("notifications: main session invalid")))
    throw new Error("notifications skipped: no ai-cloud session");
  if (isOver()) throw new Error("notifications skipped: account session changed");
  const answer = await request(FEED + path, { ...options, authToken: "agent", markSessionExpiredOn401: true });
  return answer.data;
}

const unreadable = () => new ApiError(200, undefined);

type ListOptions = { category?: string; pending?: boolean; limit?: number; offset?: number };
export type NotificationList = {
  items: ServerNotification[];
  /** With those that couldn't be read: so many further the next page begins. */
  received: number;
  total: number;
  limit: number;
  offset: number;
};

export async function listNotifications(options: ListOptions = {}): Promise<NotificationList> {
  const { category, pending, limit = 0, offset = 0 } = options;
  const query = new URLSearchParams({
    ...(category && { category }),
    ...(pending && { pending: "true" }),
    ...(limit && { limit: String(limit) }),
    ...(offset && { offset: String(offset) }),
  }).toString();
  const data = await notificationRequest(query && `?${query}`);
  const page = data === undefined || data === null ? { items: [], total: 0 } : notificationPage(data);
  if (!page) throw unreadable();
  const { items, total = offset + items.length } = page;
  const received = isRecord(data) && Array.isArray(data["items"]) ? data["items"].length : 0;
  return { items, received, total, limit: limit || USUAL_LIMIT, offset };
}

export type NotificationCounts = { unread_count: number; pending_count: number; total_count: number };

export async function getNotificationCounts(): Promise<NotificationCounts> {
  const data = await notificationRequest("/counts");
  const of = (name: keyof NotificationCounts) => {
    const value = isRecord(data) ? data[name] : undefined;
    return typeof value === "number" && value > 0 ? Math.trunc(value) : 0;
  };
  return { unread_count: of("unread_count"), pending_count: of("pending_count"), total_count: of("total_count") };
}

const at = (id: string) => `/${encodeURIComponent(id)}`;

export async function getNotificationDetail(id: string): Promise<ServerNotification> {
  const found = serverNotification(await notificationRequest(at(id)));
  if (!found) throw unreadable();
  return found;
}

const changes = new Listeners();
/** Hears that this window has changed the feed. */
export const subscribeNotificationsChanged = (listener: () => void): (() => void) => changes.add(listener);

const isMissing = (error: unknown) => error instanceof ApiError && error.status === 404;

/** Done twice it is the same. So what was lost before it got there is asked for again. */
async function change(path: string, method: "POST" | "DELETE", isSo: () => Promise<boolean>): Promise<void> {
  const standing = standingNow();
  const ask = () =>
    notificationRequest(path, { method }).catch((error: unknown) => {
      // Somebody else was faster.
      if (method !== "DELETE" || !isMissing(error)) throw error;
    });
  await settledIf(ask, async () => {
    standing.check();
    if (!(await isSo().catch(() => false))) await ask();
    return true;
  });
  changes.tell();
}
export const markNotificationRead = (id: string): Promise<void> =>
  change(`${at(id)}/read`, "POST", async () => !!(await getNotificationDetail(id)).read_at);
export const markAllNotificationsRead = (): Promise<void> =>
  change("/read-all", "POST", async () => (await getNotificationCounts()).unread_count === 0);
export const deleteNotification = (id: string): Promise<void> =>
  change(at(id), "DELETE", () => getNotificationDetail(id).then(() => false, isMissing));
