import { CornerLeftUp, RotateCw } from "lucide-react";
import type { MouseEvent } from "react";
import { Badge } from "#src/components/ui/badge.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import type { CronRunRetry } from "#src/utils/schedule/runs/run-records.ts";

type RunRetryControlProps = {
  retry: CronRunRetry | null | undefined;
  /** It was asked for, and the device's list doesn't know it yet. */
  pending: boolean;
  disabled?: boolean;
  onRetry: () => void;
  /** When the run was that has made up for it. */
  answerTime?: string | undefined;
  look?: "outline" | "link";
  className?: string | undefined;
};

/** Runs the task again for a run that has failed. That one stays failed; what comes of the new one stands with it. */
export function RunRetryControl(props: RunRetryControlProps) {
  const { retry, pending, disabled = false, onRetry, answerTime, look = "outline", className } = props;
  const { t } = useTranslation("schedule");
  if (retry?.state === "done")
    return (
      <p className={cn("flex items-center gap-1.5 text-footnote text-tertiary", className)}>
        <CornerLeftUp className="size-3.5" strokeWidth={1.75} aria-hidden />
        {answerTime ? t("retry.doneAt", { time: answerTime }) : t("retry.done")}
      </p>
    );
  const isRunning = pending || retry?.state === "running";
  const press = (event: MouseEvent) => {
    // The row below has a press of its own.
    event.stopPropagation();
    if (!isRunning && !disabled) onRetry();
  };
  return (
    <span className={cn("flex flex-wrap items-center gap-2", className)}>
      <Button
        variant={look}
        size={look === "link" ? "auto" : "sm"}
        className={look === "link" ? "text-footnote" : ""}
        busy={isRunning}
        disabled={disabled}
        onClick={press}
      >
        {!isRunning && look === "outline" && <RotateCw />}
        {t(isRunning ? "retry.running" : "retry.action")}
      </Button>
      {retry?.state === "stalled" && !isRunning && (
        <span className="text-footnote text-tertiary">{t("retry.stalled")}</span>
      )}
    </span>
  );
}

/** On a run that makes up for another one. */
export const RetryBadge = ({ className }: { className?: string }) => {
  const { t } = useTranslation("schedule");
  return (
    <Badge variant="secondary" className={className}>
      {t("retry.badge")}
    </Badge>
  );
};
