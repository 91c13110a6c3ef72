import { Tag } from "#src/components/ui/tag.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";

/** Stays at a device whose newer firmware the user has put off. */
export function NewFirmware({ version }: { version: string }) {
  const { t } = useTranslation("deviceSettings");
  return <Tag className="tabular-nums">{t("firmware.mark", { version })}</Tag>;
}
