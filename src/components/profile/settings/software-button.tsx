import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import { useSettingsNav } from "./use-settings-nav.ts";

/** On a page that the device can't serve: whether there is something newer for it. */
export function SoftwareButton({ deviceSn }: { deviceSn: string | undefined }) {
  const { t } = useTranslation("deviceSettings");
  const { openSettings } = useSettingsNav();
  return (
    <Button variant="outline" size="sm" onClick={() => openSettings("device-firmware", { deviceId: deviceSn })}>
      {t("page.links.device-firmware")}
    </Button>
  );
}
