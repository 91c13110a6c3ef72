import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useNotificationPermission } from "#src/hooks/use-notification-permission.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { useNotificationPermissionStore } from "#src/stores/notification-permission.ts";

const texts = {
  granted: "notifications.permission.on",
  denied: "notifications.permission.off",
  "not-determined": "notifications.permission.undecided",
  unknown: "notifications.permission.unknown",
} as const;

/** What the system says of notices of this application, and the way to change it. Absent where it has no say. */
export function SystemNotificationPermissionCard() {
  const { t } = useTranslation("profile");
  const isSupported = useNotificationPermission();
  const { permission, request, openSettings } = useNotificationPermissionStore();
  if (!isSupported || !permission || permission.status === "unsupported") return null;
  const { status, appName: app } = permission;
  const isUndecided = status === "not-determined";
  const change = async () => {
    if (isUndecided) return request();
    if (!(await openSettings())) notify.error(t("notifications.permission.settingsFailed"));
  };
  return (
    <InfoPanel title={t("notifications.permission.title")}>
      <ProfileSettingRow
        label={t("notifications.permission.label")}
        status={t(texts[status], { app })}
        statusRole="status"
        actionLabel={t(isUndecided ? "notifications.permission.allow" : "notifications.permission.openSettings")}
        onAction={() => void change()}
      />
    </InfoPanel>
  );
}
