import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { useTranslation } from "#src/i18n/connections.ts";

const DAYS = ["1", "7", "30", "0"] as const;

type Props = { value: number; onChange: (days: number) => void; kind: "recording" | "monitoring" };

/** How long pictures stay on the device. */
export function CameraRecordingRetention({ value, onChange, kind }: Props) {
  const { t } = useTranslation("connections");
  return (
    <div className="grid gap-1.5">
      <p className="text-footnote font-medium text-primary">{t(`atHome.kept.${kind}`)}</p>
      <SegmentedControl
        ariaLabel={t(`atHome.kept.${kind}`)}
        value={String(value)}
        options={DAYS.map((days) => ({
          value: days,
          label: days === "0" ? t("atHome.kept.forever") : t("atHome.kept.days", { count: Number(days) }),
        }))}
        onChange={(days) => onChange(Number(days))}
      />
      <p className="text-footnote text-tertiary">{t(value === 0 ? "atHome.kept.risk" : "atHome.kept.deleted")}</p>
    </div>
  );
}
