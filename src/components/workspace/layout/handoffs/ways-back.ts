import { useNavigate } from "@tanstack/react-router";
import { useEffect, useEffectEvent } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useWaitingRows } from "#src/hooks/use-waiting-rows.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { bindingOf, type DeviceBinding, tellingDeviceName } from "#src/services/devices/index.ts";
import { useLeftDevice } from "#src/stores/relay/left-device.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { switchOrTell } from "#src/stores/relay/switch-or-tell.ts";
import { ledElsewhere } from "./led-elsewhere.ts";

const SHOWN_MS = 15_000;

/** Whoever was led to another device reads so, and finds the way back. One that was left in silence is offered once it answers. */
export function WaysBack(): null {
  const { t } = useTranslation("device");
  const navigate = useNavigate();
  const devices = useRelayStore((state) => state.devices);
  const nameOf = (binding: DeviceBinding) => tellingDeviceName(binding, devices) ?? binding.device_sn;
  // What is open belongs to the device that the user leaves.
  const goTo = (binding: DeviceBinding) =>
    void switchOrTell(binding, () => navigate({ to: "/workspace/chat", search: {}, replace: true }));
  const tell = useEffectEvent((from: DeviceBinding | undefined, to: DeviceBinding) =>
    notify.info(t("switched.now", { device: nameOf(to) }), {
      id: "device-switch",
      duration: SHOWN_MS,
      action: from && { label: t("switched.back", { device: nameOf(from) }), onClick: () => goTo(from) },
    }),
  );
  useEffect(() => ledElsewhere.add(({ from, to }) => void tell(from, to)), []);
  const left = useLeftDevice();
  const back = left.isBack ? bindingOf(devices, left.sn) : undefined;
  useWaitingRows(
    back
      ? [
          {
            id: "device-back",
            kind: "device",
            text: t("outage.back", { device: nameOf(back) }),
            onChoose: () => goTo(back),
          },
        ]
      : [],
  );
  return null;
}
