import { useNavigate } from "@tanstack/react-router";
import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { isTolvNotification, openNotificationWithRead } from "#src/services/notifications/billing-notices.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { notificationCentre } from "#src/stores/notifications/centre.ts";
import { desktopTargetOf } from "#src/stores/notifications/server-notices.ts";
import { useShowSession } from "../layout/handoffs/use-show-session.ts";

/** Leads to what a notice is about, and marks it read. Answers whether there is such a place. */
export function useOpenNotice(): (notice: ServerNotification) => boolean {
  const { t } = useTranslation("profile");
  const navigate = useNavigate();
  const { openSettings } = useSettingsNav();
  const showSession = useShowSession();
  const lead = (notice: ServerNotification): boolean => {
    const target = desktopTargetOf(notice);
    const { cameraId, eventId: cameraEventId, deviceSn: cameraDeviceSn } = target;
    if (target["type"] === "agent.session") void showSession(target as Parameters<typeof showSession>[0]);
    else if (cameraId) openSettings("connectors", { cameraId, cameraEventId, cameraDeviceSn });
    else if (notice.category === "camera") {
      // Where the cloud doesn't say which device it was, the one in use is asked.
      const seen = { cameraId: notice.payload?.camera_id, cameraEventId: notice.event_id };
      openSettings("connectors", {
        ...seen,
        cameraDeviceSn: notice.device_sn ?? getCurrentLocalServerClient()?.deviceSn,
      });
    } else if (notice.category === "meeting") void navigate({ to: "/workspace/meetings" });
    else if (notice.category === "connector") openSettings("connectors");
    else if (notice.category === "device") openSettings("devices");
    else return false;
    return true;
  };
  return (notice) => {
    const isBilling = isTolvNotification(notice);
    const leads = isBilling || lead(notice);
    openNotificationWithRead(notice, () => notificationCentre.markReadNotice(notice)).catch((error: unknown) => {
      console.warn("[notifications] opening failed:", error);
      notify.error(t(isBilling ? "notifications.openBillingFailed" : "notifications.markReadFailed"));
    });
    return leads;
  };
}
