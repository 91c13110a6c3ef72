import { Check, CircleAlert, CircleHelp, CircleMinus, TriangleAlert } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/schedule.ts";

const LOOKS = {
  success: { icon: Check, tone: "text-success", label: "status.success" },
  failed: { icon: CircleAlert, tone: "text-error", label: "status.failed" },
  deliveryFailed: { icon: TriangleAlert, tone: "text-warning", label: "status.deliveryFailed" },
  unknown: { icon: CircleHelp, tone: "text-tertiary", label: "status.unknown" },
  skipped: { icon: CircleMinus, tone: "text-tertiary", label: "status.skipped" },
} as const;

/** What came of a run, in a word. */
export function RunStatus({ status, className }: { status: keyof typeof LOOKS; className?: string }) {
  const { t } = useTranslation("schedule");
  const { icon: Icon, tone, label } = LOOKS[status];
  return (
    <span className={cn("flex shrink-0 items-center gap-1.5 text-footnote", tone, className)}>
      <Icon className="size-3.5" strokeWidth={1.75} aria-hidden />
      {t(label)}
    </span>
  );
}
