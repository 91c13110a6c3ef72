import { ShieldCheck } from "lucide-react";
import { useState } from "react";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SnapshotModal } from "#src/components/workspace/snapshot/snapshot-modal.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import { DeviceSubPage } from "./device-sub-page.tsx";

/** The way from a device's settings to its snapshots. */
export function DeviceSnapshotPage() {
  const { t } = useTranslation("deviceSettings");
  const [open, setOpen] = useState(false);
  return (
    <DeviceSubPage>
      {() => (
        <InfoPanel>
          <ProfileSettingRow
            label={
              <span className="flex items-center gap-2.5">
                <ShieldCheck aria-hidden className="size-4 text-rest" strokeWidth={1.75} />
                {t("snapshot.entryTitle")}
              </span>
            }
            description={t("snapshot.entryDesc")}
            actionLabel={t("snapshot.open")}
            onAction={() => setOpen(true)}
          />
          <SnapshotModal open={open} onClose={() => setOpen(false)} />
        </InfoPanel>
      )}
    </DeviceSubPage>
  );
}
