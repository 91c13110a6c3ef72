import { Bell } from "lucide-react";
import { AnchoredPopover } from "#src/components/ui/anchored-popover.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { notificationCentre, useNotificationCentre } from "#src/stores/notifications/centre.ts";
import { hasNotificationCentre } from "#src/utils/notification-centre.ts";

const NotificationsListPage = laterComponent(async () => (await import("./notice-list.tsx")).NotificationsListPage);

export function openNotificationCentre(): void {
  useNotificationCentre.setState({ isOpen: true });
  void notificationCentre.refresh();
}
const close = () => useNotificationCentre.setState({ isOpen: false });

/** Opens what the cloud has told. A dot says that there is something unread. */
export function NoticeBell() {
  const { t } = useTranslation("profile");
  const isOpen = useNotificationCentre((centre) => centre.isOpen);
  const hasNews = useNotificationCentre((centre) => centre.unread > 0);
  if (!hasNotificationCentre()) return null;
  return (
    <AnchoredPopover
      open={isOpen}
      onOpenChange={(open) => (open ? openNotificationCentre() : close())}
      placement="topRight"
      gap={12}
      label={t("notifications.title")}
      contentClassName="flex h-[min(636px,calc(100vh-96px))] w-100 flex-col overflow-hidden rounded-composer px-2 py-0"
      trigger={
        <IconTooltipButton
          label={t(hasNews ? "notifications.openNews" : "notifications.open")}
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          className="relative grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill-hover hover:text-primary aria-expanded:bg-fill-hover"
          onClick={() => (isOpen ? close() : openNotificationCentre())}
        >
          <Bell className="size-4" strokeWidth={1.75} aria-hidden />
          {hasNews && <span aria-hidden className="absolute top-1.5 right-1.5 size-1.5 rounded-[1.5px] bg-accent" />}
        </IconTooltipButton>
      }
    >
      <NotificationsListPage onLeave={close} />
    </AnchoredPopover>
  );
}
