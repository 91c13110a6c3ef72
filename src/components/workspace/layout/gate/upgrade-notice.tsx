import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { useDeviceOtaStore } from "#src/stores/device-ota/index.ts";
import { deviceNameOf } from "./device-name.ts";

/** Says why the device doesn't answer. It stands above the page for minutes, so it has room of its own there. */
export function UpgradeNotice({ deviceSn }: { deviceSn: string | null }) {
  const { t } = useTranslation("device");
  const isUpgrading = useDeviceOtaStore((state) => deviceSn !== null && state.isUpgrading(deviceSn));
  if (!isUpgrading) return null;
  return (
    <div role="status" className="flex shrink-0 gap-2.75 px-6 pt-3 pb-1 text-footnote">
      <Mark state="away" className="mt-0.5" />
      <div className="flex min-w-0 flex-wrap gap-x-2 wrap-anywhere">
        <p className="font-medium">{t("ota.installing", { device: deviceNameOf(deviceSn) })}</p>
        <p className="text-secondary">{t("ota.installingText")}</p>
      </div>
    </div>
  );
}
