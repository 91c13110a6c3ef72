import { Globe } from "lucide-react";
import { REGIONS, type Region } from "#shared/cloud-protocol.ts";
import { useTranslation } from "#src/i18n/auth.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { isRegionSelectionLocked } from "#src/utils/session/index.ts";

type RegionMenuProps = { region: Region; onChange: (region: Region) => void };

/** Each region has a cloud and accounts of its own. */
export function RegionMenu({ region, onChange }: RegionMenuProps) {
  const { t } = useTranslation("auth");
  if (isRegionSelectionLocked()) return null;
  return (
    <Dropdown
      placement="bottomRight"
      items={REGIONS.map((choice) => ({
        key: choice,
        label: (
          <span className="grid py-0.5">
            {t(`region.${choice}`)}
            <span className="text-caption text-tertiary">{t(`region.signsInWith.${choice}`)}</span>
          </span>
        ),
        selected: choice === region,
      }))}
      onSelect={(key) => onChange(key as Region)}
    >
      <Button
        variant="ghost"
        size="sm"
        className="text-secondary"
        aria-label={t("region.label", { region: t(`region.${region}`) })}
      >
        <Globe className="size-3.5" aria-hidden />
        {t(`region.${region}`)}
      </Button>
    </Dropdown>
  );
}
