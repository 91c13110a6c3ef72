import { Server } from "lucide-react";
import { useId } from "react";
import { canonicalSn } from "#shared/device-serial.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { needsApplication, tellingDeviceName } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { type DeviceBinding, useRelayStore } from "#src/stores/relay/index.ts";

type DeviceRowProps = { device: DeviceBinding; label: string; busy: boolean; disabled: boolean; onUse: () => void };

/** A device of the account that can be connected. */
export function DeviceRow({ device, label, busy, disabled, onUse }: DeviceRowProps) {
  const { t } = useTranslation(["device", "profile"]);
  const nameId = useId();
  const name = useRelayStore(({ devices }) => tellingDeviceName(device, devices)) ?? device.device_sn;
  const isReady = useConnectionStore((state) => Boolean(state.routesBySn[canonicalSn(device.device_sn) ?? ""]));
  if (needsApplication(device))
    return (
      <li className="grid min-h-14 content-center border-b border-line py-2 pl-7 text-small last:border-none">
        <span dir="auto" className="truncate text-left font-medium">
          {name}
        </span>
        <span className="text-footnote text-tertiary">{t("profile:desktopOnly.device")}</span>
      </li>
    );
  return (
    <li className="flex h-14 items-center gap-3 border-b border-line text-small last:border-none">
      <Server aria-hidden className="shrink-0 text-rest" />
      <span id={nameId} dir="auto" className="min-w-0 truncate text-left font-medium">
        {name}
      </span>
      {isReady && <span className="shrink-0 text-footnote text-tertiary">{t("outage.ready")}</span>}
      <Button
        variant="outline"
        size="sm"
        className="ml-auto"
        aria-describedby={nameId}
        busy={busy}
        disabled={disabled && !busy}
        onClick={onUse}
      >
        {label}
      </Button>
    </li>
  );
}
