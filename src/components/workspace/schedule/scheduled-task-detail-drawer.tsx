import { Clock, X } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { Badge } from "#src/components/ui/badge.tsx";
import { Drawer, DrawerContent, DrawerDescription, DrawerTitle } from "#src/components/ui/drawer.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import { httpStatusOf } from "#src/services/local-server/index.ts";
import type { ScheduledTaskTarget } from "#src/stores/chat/scheduled-task-detail.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import { scheduleToHuman } from "#src/utils/schedule/schedule-text.ts";
import { deviceTimezone, formatInstantInZone } from "#src/utils/schedule/zones.ts";

type ScheduledTaskDetailDrawerProps = { target: ScheduledTaskTarget; onClose: () => void };

/** One scheduled task, beside what spoke of it. */
export function ScheduledTaskDetailDrawer({ target, onClose }: ScheduledTaskDetailDrawerProps) {
  const { t } = useTranslation(["schedule", "common"]);
  const [attempt, setAttempt] = useState(0);
  return (
    <Drawer open onOpenChange={(open) => open || onClose()} direction="right">
      <DrawerContent className="w-full max-w-[351px]">
        <header className="flex h-14 shrink-0 items-center justify-between pr-3 pl-5">
          <DrawerTitle>{t("schedule:title")}</DrawerTitle>
          <IconTooltipButton
            label={t("common:close")}
            onClick={onClose}
            className="grid size-8 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary"
          >
            <X className="size-4" strokeWidth={1.75} aria-hidden />
          </IconTooltipButton>
        </header>
        <DrawerDescription className="sr-only">{t("schedule:subtitle")}</DrawerDescription>
        <Loaded
          key={JSON.stringify([target.agentId, target.jobId, attempt])}
          {...target}
          onRetry={() => setAttempt(attempt + 1)}
        />
      </DrawerContent>
    </Drawer>
  );
}

type Answer = { job: OrvellJob } | { failure: unknown };

function Loaded({ agentId, jobId, onRetry }: ScheduledTaskTarget & { onRetry: () => void }) {
  const { t } = useTranslation("schedule");
  const client = useLocalServerClient();
  const [answer, setAnswer] = useState<Answer>();
  useEffect(() => {
    if (!client) return undefined;
    let isWanted = true;
    const take = (told: Answer) => isWanted && setAnswer(told);
    createCronJobsClient(client, agentId)
      .get(jobId)
      .then((job) => take({ job }))
      .catch((failure: unknown) => take({ failure }));
    return () => {
      isWanted = false;
    };
  }, [client, agentId, jobId]);

  if (!client) return <DataUnavailableState availability="unavailable" className="flex-1" />;
  if (!answer)
    return (
      <div role="status" aria-label={t("a11y.tasksLoading")} className="grid gap-4 px-5 pt-2">
        <Skeleton className="h-5 w-3/5" />
        <Skeleton className="h-16" />
        <Skeleton className="h-32" />
      </div>
    );
  if ("job" in answer) return <Task job={answer.job} />;
  if (httpStatusOf(answer.failure) === 404)
    return <EmptyState icon={Clock} title={t("detail.notFound")} className="flex-1" />;
  return (
    <DataUnavailableState
      availability="failed"
      className="flex-1"
      message={t("errors.loadFailed")}
      onAction={onRetry}
    />
  );
}

function Task({ job }: { job: OrvellJob }) {
  const { t } = useTranslation("schedule");
  const zone = job.timezone ?? deviceTimezone();
  const at = (instant: string | undefined) => {
    const time = Date.parse(instant ?? "");
    return Number.isNaN(time) ? instant : formatInstantInZone(time, zone);
  };
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-5 pb-6">
      <h3 className="text-title font-semibold wrap-anywhere">{job.name}</h3>
      {!job.enabled && <Badge className="mt-2">{t("detail.paused")}</Badge>}
      <dl className="mt-4 divide-y divide-line border-y border-line text-small">
        <Fact name={t("detail.often")}>{scheduleToHuman(job, zone)}</Fact>
        <Fact name={t("detail.next")}>{job.enabled && at(job.next_run_at)}</Fact>
        <Fact name={t("detail.last")}>{at(job.last_run_at)}</Fact>
      </dl>
      {job.last_error && <p className="mt-3 text-footnote text-error wrap-anywhere">{t("detail.lastFailed")}</p>}
      {job.prompt && (
        <>
          <h4 className="mt-6 text-footnote font-medium text-tertiary">{t("detail.prompt")}</h4>
          <p className="mt-1.5 text-small wrap-anywhere whitespace-pre-wrap">{job.prompt}</p>
        </>
      )}
    </div>
  );
}

const Fact = ({ name, children }: { name: string; children: ReactNode }) =>
  children ? (
    <div className="flex justify-between gap-4 py-2.5">
      <dt className="text-secondary">{name}</dt>
      <dd className="text-right tabular-nums">{children}</dd>
    </div>
  ) : null;
