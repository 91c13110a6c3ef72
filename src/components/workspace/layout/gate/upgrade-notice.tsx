import { NonmodalFloater } from "#src/components/ui/nonmodal-floater.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";
import { deviceNameOf } from "./outage-screen.tsx";

/** Says why the device doesn't answer for a while, and stops nobody from writing. */
export function UpgradeNotice({ deviceSn }: { deviceSn: string | null }) {
  const { t } = useTranslation("device");
  const isUpgrading = useDeviceOtaStore((state) => deviceSn !== null && state.isUpgrading(deviceSn));
  return (
    <NonmodalFloater
      open={isUpgrading}
      role="status"
      contentClassName="flex w-80 gap-3 rounded-card bg-elevated p-4 shadow-float"
    >
      <Mark state="away" className="mt-1" />
      <div>
        <p className="text-small font-medium wrap-anywhere">
          {t("ota.installing", { device: deviceNameOf(deviceSn) })}
        </p>
        <p className="mt-1 text-footnote text-secondary">{t("ota.installingText")}</p>
      </div>
    </NonmodalFloater>
  );
}
