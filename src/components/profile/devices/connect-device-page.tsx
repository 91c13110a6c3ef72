import { Cloud } from "lucide-react";
import { useEffect, useState } from "react";
import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { RentDevice } from "#src/components/cloud-host/rent-device.tsx";
import { SetupSteps } from "#src/components/onboarding/setup-steps.tsx";
import { AnimatedEllipsis } from "#src/components/ui/animated-ellipsis.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow, SettingsNavigationRow } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useTranslation } from "#src/i18n/onboarding.ts";
import { useTranslation as useRentalTexts } from "#src/i18n/rental.ts";
import { deviceBindingName } from "#src/services/devices/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { type DeviceBinding, useRelayStore } from "#src/stores/relay/index.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { whileSeen } from "#src/services/page/on-return.ts";
import { useSettingsNav, useSettingsSearch } from "../settings/use-settings-nav.ts";
import { useOtherDevice } from "./use-other-device.ts";

/** Somebody who sits here is just adding a device somewhere else. */
const LOOK_EVERY_MS = 5000;

/** Adds a device to those that the account has: one at home, or one in the cloud. */
export function ConnectDevicePage() {
  const { deviceSetup } = useSettingsSearch();
  const { gotoSection, searchNow } = useSettingsNav();
  if (deviceSetup !== "cloud" && deviceSetup !== "code") return <DeviceAtHome />;
  const showDevices = async () => {
    await useRelayStore.getState().refreshDevices({ force: true });
    if (searchNow().settings === "connect-device") gotoSection("devices", {}, { replace: true });
  };
  return (
    <SubViewLayout>
      <RentDevice beginsWithCode={deviceSetup === "code"} onConnected={() => void showDevices()} />
    </SubViewLayout>
  );
}

const serialOf = ({ device_sn: sn }: DeviceBinding) => canonicalSn(sn) ?? sn;

function DeviceAtHome() {
  const { t } = useTranslation("onboarding");
  const { t: rental } = useRentalTexts("rental");
  const { gotoSection } = useSettingsNav();
  const user = useAuthStore(({ userInfo }) => userInfo);
  const { devices, devicesError, refreshDevices } = useRelayStore();
  const { failedSn, use } = useOtherDevice();
  // An account's first device is connected by itself.
  const usedSn = useConnectionStore(({ phase, result }) => (phase === "connected" ? result?.deviceSn : undefined));
  const [before, setBefore] = useState<ReadonlySet<string>>();
  const [isAsked, setAsked] = useState(false);
  useEffect(() => {
    const look = async () => {
      const { authoritative, bindings } = await refreshDevices();
      if (authoritative) setBefore((known) => known ?? new Set(bindings.map(serialOf)));
    };
    return whileSeen(() => void look(), { atOnce: true, everyMs: LOOK_EVERY_MS });
  }, [refreshDevices]);
  const lookAgain = async () => {
    setAsked(true);
    await refreshDevices({ force: true });
    setAsked(false);
  };
  const account = user?.email || user?.phone_number || user?.name || user?.preferred_username;
  const added = before ? devices.filter((device) => !before.has(serialOf(device))) : [];
  return (
    <SubViewLayout>
      <p className="text-small wrap-anywhere text-secondary">
        {account ? t("desktopSetup.text", { account }) : t("desktopSetup.textUnnamed")}
      </p>
      <SetupSteps />
      <InfoPanel>
        {added.map((device) => {
          const name = deviceBindingName(device) ?? device.device_sn;
          return (
            <ProfileSettingRow
              key={device.device_sn}
              label={<bdi>{name}</bdi>}
              statusRole="status"
              statusTone="error"
              status={device.device_sn === failedSn && t("desktopSetup.connectFailed", { device: name })}
              actionLabel={t("desktopSetup.connect")}
              onAction={() => (snMatches(device.device_sn, usedSn) ? gotoSection("devices") : void use(device))}
            />
          );
        })}
        <ProfileSettingRow
          label={
            <span role="status">
              {devicesError ? (
                t("desktopSetup.scanFailed")
              ) : (
                <>
                  {t("desktopSetup.looking")}
                  <AnimatedEllipsis />
                </>
              )}
            </span>
          }
          control={
            <GhostButton busy={isAsked} onClick={() => void lookAgain()}>
              {t("desktopSetup.lookAgain")}
            </GhostButton>
          }
        />
      </InfoPanel>
      {regionFacts().offersRent && (
        <InfoPanel>
          <SettingsNavigationRow
            icon={<Cloud />}
            label={rental("cloud")}
            description={rental("intro")}
            onClick={() => gotoSection("connect-device", { deviceSetup: "cloud" })}
          />
        </InfoPanel>
      )}
    </SubViewLayout>
  );
}
