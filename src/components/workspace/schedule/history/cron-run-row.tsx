import { memo } from "react";
import { useTranslation } from "#src/i18n/schedule.ts";
import { stripMarkdownPreview } from "#src/utils/chat/converters/markdown-preview.ts";
import { useDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { runFailureText } from "#src/utils/schedule/runs/run-failure.ts";
import type { CronRun } from "#src/utils/schedule/runs/run-records.ts";
import { runDateTime } from "#src/utils/schedule/runs/run-window.ts";
import { RetryBadge, RunRetryControl } from "../runs/run-retry.tsx";
import { RunStatus } from "../runs/run-status.tsx";

export type CronRunRowProps = {
  run: CronRun;
  agentName: string;
  onOpen: (run: CronRun) => void;
  onRetry: (run: CronRun) => unknown;
  retryPending: boolean;
  retryDisabled: boolean;
};

const STATUS = { success: "success", failed: "failed", delivery_failed: "deliveryFailed", unknown: "unknown" } as const;

/** One run of any task. */
export const CronRunRow = memo(function CronRunRow(props: CronRunRowProps) {
  const { run, agentName, onOpen, onRetry, retryPending, retryDisabled } = props;
  const { t } = useTranslation("schedule");
  const zone = useDeviceTimezone();
  const { status, summary } = run;
  const text =
    status === "failed"
      ? runFailureText(summary, false)
      : stripMarkdownPreview(summary.split("\n")[0] ?? "", { dangling: true }) ||
        (status === "unknown" ? t("history.unclear") : "");
  return (
    <div
      data-run={run.run_id}
      className="group/row relative flex h-16.5 max-sm:h-21.5 flex-col justify-center border-b border-line before:absolute before:inset-x-[-12px] before:inset-y-0 before:-z-1 before:rounded-[10px] hover:before:bg-fill"
    >
      <div className="flex gap-2 max-sm:flex-col max-sm:gap-0">
        <div className="flex h-5 min-w-0 flex-1 items-center gap-2 max-sm:flex-none">
          <button
            type="button"
            data-task-button=""
            className="max-w-full min-w-0 cursor-pointer truncate text-left text-small font-medium outline-none after:absolute after:inset-x-[-12px] after:inset-y-0 after:rounded-[10px] focus-visible:after:outline-3 focus-visible:after:outline-ring"
            onClick={() => onOpen(run)}
          >
            {run.job_name || run.job_id}
          </button>
          <span className="shrink-0 text-footnote text-tertiary">{agentName}</span>
          {run.retry_of && <RetryBadge />}
        </div>
        <span className="flex h-5 shrink-0 items-center gap-3">
          <RunStatus status={STATUS[status]} />
          {status === "failed" && run.output_file && (
            <RunRetryControl
              look="link"
              retry={run.retry}
              pending={retryPending}
              disabled={retryDisabled}
              onRetry={() => onRetry(run)}
              className="relative z-1"
            />
          )}
        </span>
      </div>
      <div className="flex h-5 items-center gap-4 text-footnote text-secondary">
        <span className="min-w-0 flex-1 truncate">{text}</span>
        <span className="shrink-0 text-tertiary tabular-nums">{runDateTime(run.finished_at, zone)}</span>
      </div>
    </div>
  );
});
