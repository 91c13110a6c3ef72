import { ChevronRight } from "lucide-react";
import { useEffect, useState } from "react";
import { canonicalSn } from "#shared/device-serial.ts";
import { Button } from "#src/components/ui/button.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { DevicesUnknownState } from "#src/components/workspace/chat/surface/dead-ends.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { type DeviceBinding, needsApplication, tellingDeviceName } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/store.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";
import { Rentals } from "./rentals.tsx";
import { DeviceFace } from "./device-face.tsx";
import { DeviceFigures } from "./device-figures.tsx";
import { useDeviceStatus } from "./device-status.ts";
import { useDevicePresenceMonitor } from "./use-presence-monitor.ts";
import { useOtherDevice } from "./use-other-device.ts";
import { NewFirmware } from "./firmware/new-firmware.tsx";
import { NotSent } from "./not-sent.tsx";

/** The account's devices. The workspace works with one of them at a time. */
export function DevicesPage() {
  const { t } = useTranslation("profile");
  const { devices, devicesResolved, refreshDevices } = useRelayStore();
  const { failedSn, use } = useOtherDevice();
  const { gotoSection } = useSettingsNav();
  const statusOf = useDeviceStatus();
  const firmware = useDeviceOtaStore(({ bySn }) => bySn);
  // A conversation in a window of its own stays on its device.
  const canChange = !isDetachedChat();
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    void refreshDevices().then(({ authoritative }) => setFailed(!authoritative));
  }, [refreshDevices]);
  useDevicePresenceMonitor(
    devices,
    useConnectionStore(({ phase, result }) => (phase === "connected" ? result?.deviceSn : undefined)),
  );
  return (
    <SubViewLayout>
      {devices.length > 0 ? (
        <InfoPanel>
          {devices.map((device) => (
            <DeviceEntry
              key={device.device_sn}
              device={device}
              name={tellingDeviceName(device, devices) ?? device.device_sn}
              status={statusOf(device.device_sn)}
              hasFailed={device.device_sn === failedSn}
              newVersion={firmware[canonicalSn(device.device_sn) ?? ""]?.latest?.version}
              onUse={canChange ? () => void use(device) : undefined}
              onOpen={() => gotoSection("device", { deviceId: device.device_sn })}
            />
          ))}
        </InfoPanel>
      ) : devicesResolved ? (
        <p className="text-small text-secondary">{t("devices.none")}</p>
      ) : hasFailed ? (
        <DevicesUnknownState />
      ) : (
        <SkeletonText />
      )}
      {devicesResolved && !hasFailed && <NotSent devices={devices} />}
      {/* Nor would the cloud say what is rented there. */}
      {(devices.length > 0 || !hasFailed) && <Rentals />}
    </SubViewLayout>
  );
}

type DeviceEntryProps = {
  device: DeviceBinding;
  name: string;
  status: ReturnType<ReturnType<typeof useDeviceStatus>>;
  hasFailed: boolean;
  /** Firmware that can be installed there. */
  newVersion: string | undefined;
  onUse: (() => void) | undefined;
  onOpen: () => void;
};

function DeviceEntry({ device, name, status, hasFailed, newVersion, onUse, onOpen }: DeviceEntryProps) {
  const { t } = useTranslation("profile");
  const isOutOfReach = status !== "connected" && needsApplication(device);
  const mayUse = status !== "connected" && status !== "updating";
  const isFailure = hasFailed && status !== "connecting" && mayUse;
  return (
    <ProfileSettingRow
      icon={<DeviceFace device={device} status={status} />}
      below={<DeviceFigures device={device} status={status} className="ml-15 max-w-80" />}
      label={
        // A long name is cut where it stands; it doesn't push the buttons below it.
        <span className="flex min-w-32 flex-wrap items-center gap-x-3 contain-inline-size">
          <button
            type="button"
            title={name}
            className="max-w-full min-w-0 cursor-pointer truncate hover:text-accent"
            onClick={onOpen}
          >
            <bdi>{name}</bdi>
          </button>
          {newVersion && status !== "updating" && <NewFirmware version={newVersion} />}
        </span>
      }
      statusRole="status"
      statusTone={isFailure && !isOutOfReach ? "error" : status === "connected" ? "success" : "muted"}
      status={
        isOutOfReach ? t("desktopOnly.device") : isFailure ? t("devices.failed") : status && t(`devices.${status}`)
      }
      control={
        <>
          {onUse && !isOutOfReach && mayUse && (
            <GhostButton
              ariaLabel={t("devices.useNamed", { device: name })}
              busy={status === "connecting"}
              onClick={onUse}
            >
              {t("devices.use")}
            </GhostButton>
          )}
          <Button
            variant="ghost"
            size="toolbar-icon"
            className="-mr-2"
            aria-label={t("devices.openNamed", { device: name })}
            onClick={onOpen}
          >
            <ChevronRight />
          </Button>
        </>
      }
    />
  );
}
