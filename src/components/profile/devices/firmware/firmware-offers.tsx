import { canonicalSn } from "#shared/device-serial.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useWaitingRows } from "#src/hooks/use-waiting-rows.ts";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import { bindingOf, deviceBindingName, tellingDeviceName } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { type DeviceOta, isFirmwareOtaRuntime, useDeviceOtaStore } from "#src/stores/device-ota/store.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";
import { useSettingsNav } from "../../settings/use-settings-nav.ts";
import { InstallView, OtherDevices } from "./install-view.tsx";
import { UpdatePanel } from "./update-panel.tsx";

/** Whoever can't install what is demanded needs the device all the same. */
const hasFailed = ({ refusal, outcome, status }: DeviceOta): boolean =>
  refusal !== undefined ||
  (outcome !== undefined && outcome.end !== "completed") ||
  (status?.state === "download_failed" && isFirmwareOtaRuntime(status));

/** Newer firmware waits in the rail, for each device by itself, and so does a device that hasn't come back from it. */
function useWaitingUpdates(): void {
  const { t } = useTranslation("deviceSettings");
  const { openSettings } = useSettingsNav();
  const devices = useRelayStore((state) => state.devices);
  const { bySn, upgradesBySn } = useDeviceOtaStore();
  useWaitingRows(
    devices.flatMap((binding) => {
      const { device_sn: deviceId } = binding;
      const sn = canonicalSn(deviceId) ?? "";
      const { latest, putOffVersion } = bySn[sn] ?? {};
      const device = tellingDeviceName(binding, devices) ?? deviceId;
      const row = (kind: "device" | "update", text: string) => ({
        id: `firmware-${sn}`,
        kind,
        text,
        onChoose: () => openSettings("device-firmware", { deviceId }),
      });
      if (upgradesBySn[sn])
        return upgradesBySn[sn].isSilent ? [row("device", t("firmware.silentRow", { device }))] : [];
      // What is demanded asks by itself until it is put off.
      const waits = latest && (!latest.isForced || putOffVersion === latest.version);
      return waits ? [row("update", t("firmware.offerNotice", { version: latest.version, device }))] : [];
    }),
  );
}

/** Newer firmware for the device in use that the makers demand stands before everything else. */
export function FirmwareOffers() {
  const { t } = useTranslation("deviceSettings");
  const client = useConnectionStore(({ result }) => result?.client);
  const deviceSn = client?.deviceSn ?? "";
  const sn = canonicalSn(deviceSn) ?? "";
  const latest = useDeviceOtaStore(({ bySn }) => bySn[sn]?.latest);
  const upgrade = useDeviceOtaStore(({ upgradesBySn }) => upgradesBySn[sn]);
  const isAway = useConnectionStore(({ phase }) => phase === "failed");
  const hasTrouble = useDeviceOtaStore(({ bySn }) => hasFailed(bySn[sn] ?? {}));
  // While it installs, a device is away as a matter of course.
  const mayWait = hasTrouble || (upgrade ? upgrade.isSilent : isAway);
  const isPutOff = useDeviceOtaStore(({ bySn }) => bySn[sn]?.putOffVersion === latest?.version);
  const putOff = () => useDeviceOtaStore.getState().change(sn, { putOffVersion: latest?.version });
  const binding = bindingOf(
    useRelayStore((state) => state.devices),
    deviceSn,
  );
  const name = (binding && deviceBindingName(binding)) ?? deviceSn;
  const isForced = latest?.isForced === true && !isDetachedChat();
  useWaitingUpdates();
  return (
    <Modal
      open={isForced && !isPutOff}
      onClose={putOff}
      closable={false}
      maskClosable={false}
      keyboard={mayWait}
      width="max-w-160"
      title={t("firmware.forcedTitle", { device: name })}
      footer={
        mayWait && (
          <Button variant="ghost" onClick={putOff}>
            {t("firmware.later")}
          </Button>
        )
      }
    >
      <div className="flex flex-col gap-6 px-4 pt-3">
        {upgrade ? (
          <InstallView sn={sn} name={name} upgrade={upgrade} isInDialog />
        ) : (
          latest && client && <UpdatePanel client={client} sn={sn} name={name} release={latest} />
        )}
        {!upgrade && <OtherDevices sn={sn} />}
      </div>
    </Modal>
  );
}
