import { Bell, Settings2 } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { Virtualizer } from "virtua";
import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useToday } from "#src/hooks/use-today.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { notificationCentre, useNotificationCentre } from "#src/stores/notifications/centre.ts";
import { NotificationListItem } from "./notice-row.tsx";
import { noticeRows } from "./rows.ts";
import { useOpenNotice } from "./use-open-notice.ts";

const AHEAD_PX = 800;
const ROW_PX = 78;

/** All that the cloud has told, the newest first. */
export function NotificationsListPage({ onLeave }: { onLeave: () => void }) {
  const { t } = useTranslation("profile");
  const { openSettings } = useSettingsNav();
  const { items, unread, isLoaded, hasFailed, markingAllRead } = useNotificationCentre();
  const handleMarkAllRead = async () => {
    try {
      await notificationCentre.markAllRead();
      notify.success(t("notifications.markAllReadDone"));
    } catch (error) {
      console.warn("[notifications] mark all read failed:", error);
      notify.error(changeFailureText(error, t("notifications.markAllReadFailed")));
    }
  };
  return (
    <>
      <header className="flex h-14 shrink-0 items-center gap-1 pr-1 pl-3">
        <h2 className="min-w-0 flex-1 truncate text-title font-semibold">{t("notifications.title")}</h2>
        {(unread > 0 || items.some((one) => !one.read_at)) && (
          <Button variant="ghost" size="sm" busy={markingAllRead} onClick={() => void handleMarkAllRead()}>
            {t("notifications.markAllRead")}
          </Button>
        )}
        <IconTooltipButton
          label={t("notifications.openSettings")}
          className="grid size-8 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill-hover hover:text-primary"
          onClick={() => {
            onLeave();
            openSettings("notification-settings");
          }}
        >
          <Settings2 className="size-4" strokeWidth={1.75} aria-hidden />
        </IconTooltipButton>
      </header>
      {items.length > 0 ? (
        <Notices items={items} onLeave={onLeave} />
      ) : hasFailed ? (
        <DataUnavailableState
          className="min-h-0 flex-1"
          availability="failed"
          message={t("notifications.loadFailed")}
          onAction={() => void notificationCentre.refresh()}
        />
      ) : isLoaded ? (
        <EmptyState
          className="min-h-0 flex-1"
          icon={Bell}
          title={t("notifications.empty")}
          description={t("notifications.emptyText")}
        />
      ) : (
        <NoticeSkeletons />
      )}
    </>
  );
}

/** Arrow keys lead from one notice to the next, of which only those in view are drawn. */
function moveAlongNotices(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-notice]")];
  const at = rows.findIndex((row) => row.parentElement?.contains(event.target as Node));
  const next = step && at >= 0 ? rows[at + step] : undefined;
  if (!next) return;
  event.preventDefault();
  next.focus();
}

function Notices({ items, onLeave }: { items: readonly ServerNotification[]; onLeave: () => void }) {
  const { t } = useTranslation("profile");
  const scroller = useRef<HTMLDivElement>(null);
  const loadingMore = useNotificationCentre((centre) => centre.loadingMore);
  const rows = noticeRows(items, useToday());
  const openNotice = useOpenNotice();
  const goOn = () => {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = scroller.current ?? {};
    if (scrollHeight - scrollTop - clientHeight < AHEAD_PX) void notificationCentre.loadMore();
  };
  useEffect(goOn, [items.length]);
  const remove = (notice: ServerNotification) =>
    void notificationCentre.remove(notice).catch((error: unknown) => {
      console.warn("[notifications] delete failed:", error);
      notify.error(changeFailureText(error, t("notifications.deleteFailed")));
    });
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- arrow keys of the rows in it
    <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto pb-2" onScroll={goOn} onKeyDown={moveAlongNotices}>
      <Virtualizer data={rows} itemSize={ROW_PX} scrollRef={scroller}>
        {(row) =>
          "day" in row ? (
            <h3 key={row.key} className="px-3 pt-2 pb-1 text-caption font-medium text-tertiary first-letter:uppercase">
              {row.day}
            </h3>
          ) : (
            <NotificationListItem
              key={row.key}
              notice={row.notice}
              onDelete={remove}
              onOpen={(notice) => {
                onLeave();
                openNotice(notice);
              }}
            />
          )
        }
      </Virtualizer>
      {loadingMore && <NoticeSkeletons />}
    </div>
  );
}

const NoticeSkeletons = () => (
  <div className="min-h-0 flex-1 overflow-hidden">
    {["w-2/3", "w-1/2", "w-3/5", "w-2/5"].map((width) => (
      <div key={width} className="py-3 pr-10 pl-7">
        <Skeleton className={`h-3.5 ${width}`} />
        <Skeleton className="mt-2 h-3 w-4/5" />
        <Skeleton className="mt-2 h-3 w-24" />
      </div>
    ))}
  </div>
);
