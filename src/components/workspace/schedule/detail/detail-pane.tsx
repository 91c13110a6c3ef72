import { Pause, Pencil, Play } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import { looksThroughCamera } from "#src/services/hardware/camera-watches.ts";
import { useDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { deriveStatus, type OrvellJob, switchOf } from "#src/utils/schedule/job.ts";
import { formatNextRun, formatRepeatLabel, scheduleToHuman } from "#src/utils/schedule/schedule-text.ts";
import { toldText } from "../delivery-names.ts";
import { TaskNext } from "../list/task-state.tsx";
import { useQuarter } from "../use-quarter.ts";
import { agentOf } from "../use-task-actions.ts";

export type DetailPaneProps = {
  /** Nothing else of the page is in view. */
  isPage?: boolean;
  job: OrvellJob;
  isBusy: boolean;
  /** What can't be done from here has no button. */
  onRunNow?: (() => void) | undefined;
  onTogglePause?: (() => void) | undefined;
  onEdit?: (() => void) | undefined;
  /** What stands below: its runs. */
  children?: ReactNode;
};

const Fact = ({ name, children }: { name: string; children: ReactNode }) =>
  children ? (
    <div className="flex justify-between gap-6 py-2.5">
      <dt className="shrink-0 text-secondary">{name}</dt>
      <dd className="min-w-0 text-right wrap-anywhere tabular-nums">{children}</dd>
    </div>
  ) : null;

export const agentNameOf = (agents: readonly { id: string; name: string }[], id: string): string =>
  agents.find((agent) => agent.id === id)?.name ?? (id === "main" ? "Tolv" : id);

/** Everything about one task, wherever it is shown. */
export function DetailPane(props: DetailPaneProps) {
  const { job, isPage = false, isBusy, onRunNow, onTogglePause, onEdit, children } = props;
  const Heading = isPage ? "h1" : "h2";
  const { t } = useTranslation("schedule");
  const zone = useDeviceTimezone();
  const now = useQuarter();
  const agent = useWorkspaceStore((state) => agentNameOf(state.agents, agentOf(job)));
  const status = deriveStatus(job);
  const turn = switchOf(job);
  return (
    <div className="min-h-0 flex-1 overflow-x-hidden scroll-body pt-6 pb-8">
      <Heading className="text-title font-semibold wrap-anywhere">{job.name || t("unnamed")}</Heading>
      <p className="text-small wrap-anywhere text-secondary">
        {t("detail.whenBy", { when: scheduleToHuman(job, zone), agent: `\u2068${agent}\u2069` })}
      </p>
      <div className="mt-4 flex flex-wrap gap-2 empty:hidden">
        {onRunNow && status !== "staged" && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={onRunNow}>
            <Play />
            {t("actions.runNow")}
          </Button>
        )}
        {onTogglePause && status !== "done" && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={onTogglePause}>
            {turn === "pause" ? <Pause /> : <Play />}
            {t(`actions.${turn}`)}
          </Button>
        )}
        {onEdit && (
          <Button variant="outline" size="sm" onClick={onEdit}>
            <Pencil />
            {t("actions.edit")}
          </Button>
        )}
      </div>
      <dl className="mt-5 divide-y divide-line border-y border-line text-small">
        <Fact name={t("detail.next")}>
          <TaskNext job={job} timezone={zone} now={now} />
        </Fact>
        <Fact name={t("detail.last")}>{formatNextRun(job.last_run_at, zone, now)}</Fact>
        <Fact name={t("detail.budget")}>
          {job.repeat && job.repeat.times !== null && job.repeat.times > 1 && formatRepeatLabel(job.repeat)}
        </Fact>
        <Fact name={t("detail.toldIn")}>{toldText(job)}</Fact>
      </dl>
      {!children && job.last_error && <p className="mt-3 text-footnote text-error">{t("detail.lastFailed")}</p>}
      {job.prompt && !looksThroughCamera(job) && (
        <>
          <h2 className="mt-8 text-footnote font-medium text-secondary">
            {t("detail.prompt", { agent: `\u2068${agent}\u2069` })}
          </h2>
          <p className="mt-1.5 text-small wrap-anywhere whitespace-pre-wrap">{job.prompt}</p>
        </>
      )}
      {children}
    </div>
  );
}
