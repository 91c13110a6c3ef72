import { Check, Copy, LifeBuoy } from "lucide-react";
import { useSyncExternalStore } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { GhostButton, InfoPanel, InfoRow, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useCopied } from "#src/hooks/use-copied.ts";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import { REMOTE_ASSISTANCE_DURATIONS } from "#src/services/remote-assistance/index.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { sessionKey, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { useDeviceStatus } from "../device-status.ts";
import { useDeviceOfPage } from "../device-sub-page.tsx";
import { useRemoteAssistance } from "./use-remote-assistance.ts";
import { momentText } from "#src/utils/moment-text.ts";

/** Lets the makers' support onto a device, for as long as the user wants. The cloud keeps the door, so the device may be away. */
export function DeviceRemoteAssistancePage() {
  const { t } = useTranslation("deviceSettings");
  const { deviceSn, name } = useDeviceOfPage();
  const isAway = useDeviceStatus()(deviceSn) === "away";
  const session = useSyncExternalStore(subscribeSessionEpochBoundary, sessionKey);
  return (
    <SubViewLayout>
      {isAway && (
        <p role="status" className="text-small text-warning">
          {t("remoteAssistance.away", { device: name })}
        </p>
      )}
      <DeviceRemoteAssistanceContent key={`${deviceSn} ${session}`} deviceSn={deviceSn} name={name} />
    </SubViewLayout>
  );
}

function DeviceRemoteAssistanceContent({ deviceSn, name }: { deviceSn: string; name: string }) {
  const { t } = useTranslation(["deviceSettings", "common"]);
  const confirm = useConfirm();
  const { isCopied, sayCopied } = useCopied();
  const help = useRemoteAssistance(deviceSn);
  const { session, door, error, loading, duration, sudo } = help;

  const turnSudo = async (wanted: boolean) => {
    const isSure =
      !wanted ||
      (await confirm({
        title: t("remoteAssistance.sudoTitle"),
        description: t("remoteAssistance.sudoDesc", { device: name }),
        confirmLabel: t("remoteAssistance.sudoConfirm"),
        status: "warning",
      }));
    if (isSure) help.setSudo(wanted);
  };
  const renew = async () => {
    const isSure = await confirm({
      title: t("remoteAssistance.regenerateTitle"),
      description: t("remoteAssistance.regenerateDesc"),
      confirmLabel: t("remoteAssistance.regenerate"),
    });
    if (isSure) help.regenerate();
  };
  const copy = async () => {
    const code = help.codeOfNow();
    if (!code || code !== session?.auth_code) return;
    if (!(await copyTextToClipboard(code)) || help.codeOfNow() !== code) return;
    sayCopied();
    notify.success(t("remoteAssistance.copied"));
  };

  const alert = error && (
    <p role="alert" className="text-small text-error">
      {error}
    </p>
  );
  if (door === "looking") return <SkeletonText lines={4} />;
  if (door === "unavailable")
    return <EmptyState icon={LifeBuoy} title={t("remoteAssistance.unavailable", { device: name })} />;
  if (door === "unclear")
    return (
      <div role="status" className="grid justify-items-start gap-4">
        <p className="text-small">{t("remoteAssistance.unclear")}</p>
        {alert}
        <Button variant="outline" busy={loading} onClick={help.end}>
          {t("remoteAssistance.endToBeSure")}
        </Button>
      </div>
    );
  if (door === "open" && session) {
    const end = new Date(session.expires_at ?? "");
    return (
      <>
        <p className="text-small text-secondary">{t("remoteAssistance.openText", { device: name })}</p>
        {alert}
        <InfoPanel>
          <ProfileSettingRow
            label={t("remoteAssistance.code")}
            description={t("remoteAssistance.codeText")}
            control={
              <>
                <output className="font-mono text-title font-semibold tracking-wider tabular-nums select-all">
                  {session.auth_code ?? session.auth_code_masked ?? "–"}
                </output>
                {session.auth_code && (
                  <GhostButton onClick={() => void copy()}>
                    {isCopied ? <Check /> : <Copy />}
                    {t("remoteAssistance.copy")}
                  </GhostButton>
                )}
              </>
            }
          />
          {!Number.isNaN(end.getTime()) && <InfoRow label={t("remoteAssistance.until")} value={momentText(end)} />}
          <InfoRow
            label={t("remoteAssistance.rights")}
            value={t(session.sudo_enabled ? "remoteAssistance.rightsAll" : "remoteAssistance.rightsUsual")}
            last
          />
        </InfoPanel>
        <div className="flex gap-2">
          <Button busy={loading} onClick={help.end}>
            {t("remoteAssistance.end")}
          </Button>
          <Button variant="outline" disabled={loading} onClick={() => void renew()}>
            {t("remoteAssistance.regenerate")}
          </Button>
        </div>
      </>
    );
  }
  return (
    <>
      <p className="text-small text-secondary">{t("remoteAssistance.closedText", { device: name })}</p>
      {alert}
      <InfoPanel>
        <ProfileSettingRow
          label={t("remoteAssistance.duration")}
          control={
            <SegmentedControl
              value={duration}
              selectionRole="radio"
              ariaLabel={t("remoteAssistance.duration")}
              options={REMOTE_ASSISTANCE_DURATIONS.map((value) => ({
                value,
                label: t("remoteAssistance.hours", { count: Number.parseInt(value, 10) }),
              }))}
              onChange={help.setDuration}
            />
          }
        />
        <ProfileSettingRow
          label={t("remoteAssistance.sudo")}
          description={t("remoteAssistance.sudoText")}
          control={
            <Switch
              checked={sudo}
              disabled={loading}
              ariaLabel={t("remoteAssistance.sudo")}
              onCheckedChange={(wanted) => void turnSudo(wanted)}
            />
          }
        />
      </InfoPanel>
      <Button className="self-start" busy={loading} onClick={help.create}>
        {t("remoteAssistance.create")}
      </Button>
    </>
  );
}
