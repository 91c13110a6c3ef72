import { Check, Copy } from "lucide-react";
import { useEffect } from "react";
import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { text } from "#shared/readers.ts";
import { RentRow } from "#src/components/cloud-host/rent-row.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { InfoPanel, InfoRow, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { useSettingsPageHeader } from "#src/components/ui/settings/page-header.ts";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useCopied } from "#src/hooks/use-copied.ts";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import "#src/i18n/profile.ts";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { isConnecting, useConnectionStore } from "#src/stores/connection/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/store.ts";
import { useDeviceTelemetryStore, useRelayStore } from "#src/stores/relay/index.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { DeviceConnecting, DeviceRemoval } from "./device-actions.tsx";
import { DeviceFace } from "./device-face.tsx";
import { DeviceFigures } from "./device-figures.tsx";
import { useDeviceStatus } from "./device-status.ts";
import { NewFirmware } from "./firmware/new-firmware.tsx";
import { useDeviceOfPage } from "./device-sub-page.tsx";
import { useSupportEnd } from "./remote-help/use-support-end.ts";

const GROUPS = [
  ["device-firmware", "device-ai-models", "device-components"],
  ["device-snapshot", "device-storage"],
  ["device-runtime", "device-connection", "device-timezone", "device-remote-assistance"],
  ["device-ambient-light", "device-obsidian"],
] as const;

/** A device of the account, with all that can be looked at and set there. */
export function DevicePage() {
  const { t } = useTranslation(["deviceSettings", "profile"]);
  const { gotoSection, back } = useSettingsNav();
  const { deviceSn, name, client } = useDeviceOfPage();
  const binding = useRelayStore(({ devices }) => bindingOf(devices, deviceSn));
  const status = useDeviceStatus()(deviceSn);
  // Of the device that is being connected, each stage shows.
  const phase = useConnectionStore((state) =>
    isConnecting(state.phase) && snMatches(state.targetSn, deviceSn) ? state.phase : undefined,
  );
  const stage =
    phase && status !== "updating"
      ? t(`eventLog.phase.${phase}`)
      : status
        ? t(`profile:devices.${status}`)
        : t("page.unknown");
  const latest = useDeviceOtaStore(({ bySn }) => bySn[canonicalSn(deviceSn) ?? ""]?.latest);
  // A device in the cloud has no case.
  const isThere = (section: string) =>
    section !== "device-ambient-light" || !binding || !isCloudHostDeviceBinding(binding);
  const told = useDeviceTelemetryStore(({ bySn }) => bySn[canonicalSn(deviceSn) ?? ""]);
  const refresh = useDeviceTelemetryStore((state) => state.refresh);
  useEffect(() => {
    if (client) void refresh(client);
  }, [client, refresh]);
  const model = binding?.device_model ?? binding?.basic_snapshot?.model_name;
  const supportEnd = useSupportEnd(deviceSn);
  const values: Partial<Record<string, string | undefined>> = {
    "device-firmware": text(64)(told?.overview?.["firmware_version"]),
    "device-timezone": told?.timeSettings?.timezone,
    "device-remote-assistance": supportEnd && t("remoteAssistance.openUntil", { time: momentText(supportEnd) }),
  };
  const { isCopied, sayCopied } = useCopied();
  const copy = async () => (await copyTextToClipboard(deviceSn)) && sayCopied();
  useSettingsPageHeader(name, () => back("devices"));
  return (
    <SubViewLayout>
      <div className="flex items-center gap-6">
        <DeviceFace device={binding} status={status} isLarge />
        {binding && <DeviceFigures device={binding} status={status} className="max-w-100 flex-1" />}
      </div>
      <InfoPanel>
        <SettingsNavigationRow
          label={t("name.label")}
          value={<bdi>{name}</bdi>}
          onClick={() => gotoSection("device-name", { deviceId: deviceSn })}
        />
        <InfoRow label={t("page.status")} value={<span role="status">{stage}</span>} />
        {binding && isCloudHostDeviceBinding(binding) && <RentRow deviceSn={deviceSn} />}
        {model && <InfoRow label={t("page.model")} value={model} />}
        <InfoRow
          label={t("page.serial")}
          value={
            <span className="inline-flex items-center gap-1">
              <span className="select-all">{deviceSn}</span>
              <Button
                variant="ghost"
                size="icon-sm"
                className="-my-1 -mr-2"
                aria-label={t(isCopied ? "remoteAssistance.copied" : "page.copySerial")}
                onClick={() => void copy()}
              >
                {isCopied ? <Check /> : <Copy />}
              </Button>
            </span>
          }
          last
        />
      </InfoPanel>
      <DeviceConnecting key={`way ${deviceSn}`} />
      {GROUPS.map((sections) => (
        <InfoPanel key={sections[0]}>
          {sections.filter(isThere).map((section) => (
            <SettingsNavigationRow
              key={section}
              label={
                section === "device-firmware" && latest && status !== "updating" ? (
                  <span className="flex justify-between gap-6">
                    {t(`page.links.${section}`)}
                    <NewFirmware version={latest.version} />
                  </span>
                ) : (
                  t(`page.links.${section}`)
                )
              }
              value={values[section]}
              onClick={() => gotoSection(section, { deviceId: deviceSn })}
            />
          ))}
        </InfoPanel>
      ))}
      <DeviceRemoval key={deviceSn} />
    </SubViewLayout>
  );
}
