import { useEffect, useState } from "react";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { clearServerNotifications } from "#src/services/notifications/clear.ts";
import { agentPushKindEnabledInPreferences, switchedAgentPushKind } from "#src/services/notifications/preferences.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { notificationCentre } from "#src/stores/notifications/centre.ts";
import { changeWishes, followOtherWishes, loadWishes, useWishes } from "#src/stores/notifications/wishes.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { SystemNotificationPermissionCard } from "./permission-card.tsx";
import { SwitchRow } from "./switch-row.tsx";

const KINDS = [
  ["agent.task.done", "notifications.settings.taskDone"],
  ["agent.cron", "notifications.settings.cron"],
] as const;

/** What the user wants to hear of. */
export const NotificationSettingsPage = () => (
  <SubViewLayout>
    <SystemNotificationPermissionCard />
    <NotificationSettingsContent />
  </SubViewLayout>
);

function NotificationSettingsContent() {
  const { t } = useTranslation("profile");
  const { items: prefs, hasFailed } = useWishes();
  const [savingKey, setSavingKey] = useState<string>();
  useEffect(() => void loadWishes(), []);
  useEffect(followOtherWishes, []);
  if (!prefs) {
    if (!hasFailed) return <SkeletonText />;
    return (
      <DataUnavailableState
        availability="failed"
        message={t("notifications.settings.loadFailed")}
        onAction={() => void loadWishes()}
      />
    );
  }
  const toggleAgentPushKind = async (kind: string, enabled: boolean) => {
    if (savingKey !== undefined) return;
    setSavingKey(`push:${kind}`);
    try {
      await changeWishes(switchedAgentPushKind(kind, enabled, prefs));
    } catch (error) {
      console.warn("[notifications] settings update failed:", error);
      notify.error(changeFailureText(error, t("notifications.settings.saveFailed")));
    }
    setSavingKey(undefined);
  };
  return (
    <>
      <div>
        <InfoPanel title={t("notifications.settings.agents")}>
          {KINDS.map(([kind, label]) => (
            <SwitchRow
              key={kind}
              label={t(label)}
              checked={agentPushKindEnabledInPreferences(kind, prefs)}
              loading={savingKey === `push:${kind}`}
              disabled={savingKey !== undefined}
              onCheckedChange={(enabled) => void toggleAgentPushKind(kind, enabled)}
            />
          ))}
        </InfoPanel>
        <p className="mt-2 text-footnote text-tertiary">{t("notifications.settings.everywhere")}</p>
      </div>
      <ClearMessages />
    </>
  );
}

function ClearMessages() {
  const { t } = useTranslation("profile");
  const [isOpen, setOpen] = useState(false);
  const [clearing, setClearing] = useState(false);
  const confirmClearMessages = async () => {
    const { isOver } = standingNow();
    setClearing(true);
    try {
      await clearServerNotifications(isOver);
      void notificationCentre.refresh();
      notify.success(t("notifications.settings.clearDone"));
      setOpen(false);
    } catch (error) {
      console.warn("[notifications] clear messages failed:", error);
      notify.error(changeFailureText(error, t("notifications.settings.clearFailed")));
    } finally {
      setClearing(false);
    }
  };
  return (
    <InfoPanel title={t("notifications.settings.more")}>
      <ProfileSettingRow
        label={t("notifications.settings.clear")}
        description={t("notifications.settings.clearText")}
        actionLabel={t("notifications.settings.clearAction")}
        onAction={() => setOpen(true)}
      />
      <AlertDialog open={isOpen} onOpenChange={(open) => !clearing && setOpen(open)}>
        <AlertDialogContent>
          <AlertDialogHeader>
            <AlertDialogTitle>{t("notifications.settings.clearTitle")}</AlertDialogTitle>
            <AlertDialogDescription>{t("notifications.settings.clearText")}</AlertDialogDescription>
          </AlertDialogHeader>
          <AlertDialogFooter>
            <AlertDialogCancel disabled={clearing}>{t("notifications.settings.clearKeep")}</AlertDialogCancel>
            <AgreeButton
              variant="destructive"
              size="dialog"
              busy={clearing}
              onClick={() => void confirmClearMessages()}
            >
              {t("notifications.settings.clearAction")}
            </AgreeButton>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    </InfoPanel>
  );
}
