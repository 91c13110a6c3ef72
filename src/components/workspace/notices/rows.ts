import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { i18n } from "#src/i18n/profile.ts";
import { newestOfEachChat } from "#src/stores/notifications/same-chat.ts";
import { dateText } from "#src/utils/formats.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";

/** "13:05" */
export function formatNotificationTime(createdAt: string | undefined): string {
  return dateText(createdAt ?? "", { timeStyle: "short" });
}

function dayOf(time: number, today: number): string {
  const t = i18n.getFixedT(null, "profile");
  if (time >= today) return t("notifications.today");
  if (time >= startOfDay(today, -1)) return t("notifications.yesterday");
  const isThisYear = new Date(time).getFullYear() === new Date(today).getFullYear();
  return dateText(time, {
    weekday: "long",
    day: "numeric",
    month: "long",
    ...(!isThisYear && { year: "numeric" }),
  });
}

export type NoticeRow = { key: string; day: string } | { key: string; notice: ServerNotification };

/** The notices in their order, one for each chat, and each day under its name. */
export function noticeRows(notices: readonly ServerNotification[], today: number): NoticeRow[] {
  let last: string | undefined;
  return newestOfEachChat(notices).flatMap((notice): NoticeRow[] => {
    const time = Date.parse(notice.created_at ?? "");
    const day = Number.isNaN(time) ? last : dayOf(time, today);
    const row = { key: notice.id, notice };
    if (day === undefined || day === last) return [row];
    last = day;
    return [{ key: `day ${day} ${notice.id}`, day }, row];
  });
}
