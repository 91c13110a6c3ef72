import { type ReactNode, useEffect, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import { bindingOf, tellingDeviceName } from "#src/services/devices/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import {
  type ConnectionState,
  selectIsConnected,
  useConnectionStore,
  useLocalServerClient,
  useStandingLocalServerClient,
} from "#src/stores/connection/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { useNoDeviceBound } from "#src/stores/relay/no-device-bound.ts";
import { useSettingsSearch } from "../settings/use-settings-nav.ts";
import { NoDevice } from "./no-device.tsx";

const BREAK_MS = 3000;

/** The device that a page of the settings is about; without a name in the address the one that is in use. */
export function useDeviceOfPage() {
  const { t } = useTranslation("device");
  const { deviceId } = useSettingsSearch();
  const client = useLocalServerClient();
  // A page that was just loaded, or whose device restarts, has no connection yet and is still about that device.
  const targetSn = useConnectionStore((state) => state.targetSn);
  const devices = useRelayStore((state) => state.devices);
  const deviceSn = deviceId ?? client?.deviceSn ?? targetSn ?? "";
  const binding = bindingOf(devices, deviceSn);
  const name = (binding && tellingDeviceName(binding, devices)) ?? t("outage.yourDevice");
  // Only the device that the page works with can be asked.
  const own = client && snMatches(client.deviceSn, deviceSn) ? client : undefined;
  return { deviceSn, name, client: own };
}

/** Why a page has nothing to show: its device can't be asked now. */
export function DeviceOfflineHint() {
  const { t } = useTranslation(["deviceSettings", "device"]);
  const { deviceSn, name } = useDeviceOfPage();
  const isMeant = useConnectionStore(({ targetSn }) => targetSn === null || snMatches(targetSn, deviceSn));
  const isUpgrading = useDeviceOtaStore((state) => state.isUpgrading(deviceSn));
  const hasNone = useNoDeviceBound();
  if (hasNone) return <NoDevice />;
  if (isMeant && !isUpgrading) return <DataUnavailableState availability="unavailable" />;
  return (
    <p role="status" className="py-16 text-center text-small text-balance text-secondary">
      {isUpgrading ? t("device:ota.inProgressFeedback") : t("deviceOfflineHint", { device: name })}
    </p>
  );
}

/** The client of the page's device, also while that is sought anew. */
export function useStandingClientOfPage(): LocalServerClient | undefined {
  const { deviceSn } = useDeviceOfPage();
  const standing = useStandingLocalServerClient();
  return snMatches(standing?.deviceSn, deviceSn) ? standing : undefined;
}

type DeviceSubPageProps = { onBack?: () => void; children: (client: LocalServerClient) => ReactNode };

/** A page that needs an answering device. Another device begins with nothing of this one. */
export function DeviceSubPage({ onBack, children }: DeviceSubPageProps) {
  const client = useStandingClientOfPage();
  const isAway = useAway();
  return (
    <SubViewLayout onBack={onBack}>
      {(!client || isAway) && <DeviceOfflineHint />}
      {client && (
        // What was begun on the page is still there when its device is back.
        <div key={client.deviceSn} className={isAway ? "hidden" : "contents"}>
          {children(client)}
        </div>
      )}
    </SubViewLayout>
  );
}

/** Whoever comes while the connection is being made anew finds it lost already. */
const isLost = ({ phase, connectionIntent }: ConnectionState): boolean =>
  phase === "failed" || (phase !== "connected" && connectionIntent !== "connect");

/** A short break of the connection shows nowhere. */
export function useAway(): boolean {
  const isConnected = useConnectionStore(selectIsConnected);
  const [isAway, setAway] = useState(() => isLost(useConnectionStore.getState()));
  useEffect(() => {
    const timer = setTimeout(() => setAway(!isConnected), isConnected ? 0 : BREAK_MS);
    return () => clearTimeout(timer);
  }, [isConnected]);
  // What is written in has to be there again when the workspace gives the focus back.
  return isAway && !isConnected;
}
