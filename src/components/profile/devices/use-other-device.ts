import { useNavigate } from "@tanstack/react-router";
import { useRef, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { type DeviceBinding, useRelayStore } from "#src/stores/relay/index.ts";
import { type Search, searchOfSettings, searchWithSettings } from "#src/utils/settings/search.ts";
import { useSettingsNav } from "../settings/use-settings-nav.ts";

/** Changes to another device, and tells which one couldn't be reached. The last choice counts. */
export function useOtherDevice(page: "devices" | "device" = "devices") {
  const { t } = useTranslation("device");
  const navigate = useNavigate();
  const { searchNow } = useSettingsNav();
  const [failedSn, setFailedSn] = useState<string>();
  const chosen = useRef<DeviceBinding>(undefined);
  const use = async (device: DeviceBinding) => {
    chosen.current = device;
    setFailedSn(undefined);
    let isRejected = false;
    const from = searchNow();
    const isConnected = await useRelayStore.getState().switchToDevice(device.device_sn, {
      binding: device,
      // What is open behind the settings belongs to the device before. It stays if there is no way to this one.
      onWayFound: () => {
        // Whoever has closed the settings meanwhile, or looks at something else there, goes on with that.
        const now = searchNow();
        const isHere = now.settings === from.settings && now.deviceId === from.deviceId;
        return navigate({
          to: "/workspace/chat",
          search: (current: Search) =>
            isHere
              ? searchWithSettings({}, page, page === "device" ? { deviceId: device.device_sn } : {})
              : searchOfSettings(current),
          replace: true,
        });
      },
      onBindingRejected: () => {
        isRejected = true;
        notify.error(t("connection.bindingRejected"));
      },
    });
    if (!isConnected && !isRejected && chosen.current === device) setFailedSn(device.device_sn);
  };
  return { failedSn, use };
}
