import { CalendarClock, CloudOff } from "lucide-react";
import { type RefObject, useCallback, useDeferredValue, useEffect, useMemo, useRef, useState } from "react";
import { Virtualizer } from "virtua";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { t as translate, useTranslation } from "#src/i18n/schedule.ts";
import { captureDeviceSessionScope } from "#src/services/local-server/index.ts";
import { retryRun } from "#src/services/schedules/task-changes.ts";
import { getCurrentLocalServerClient, useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { type CronRun, cronRunKey, type CronRunRetry } from "#src/utils/schedule/runs/run-records.ts";
import {
  buildCronRunFilterOptions,
  type CronRunFilterOption,
  groupCronRunsByDay,
} from "#src/utils/schedule/runs/run-window.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { installPlannerRefreshSchedule } from "../refresh-schedule.ts";
import { alreadyRunningText, taskFailureText } from "../use-task-actions.ts";
import { CronRunRow } from "./cron-run-row.tsx";
import { useCronRuns } from "./use-cron-runs.ts";

const ROW_PX = 66;

type CronRunHistoryListProps = {
  runs: readonly CronRun[];
  agentName: (agentId: string) => string;
  onOpen: (run: CronRun) => void;
  onRetry: (run: CronRun) => unknown;
  /** The runs for which a retry is on its way. */
  retryPending: ReadonlySet<string>;
  retryDisabled?: boolean;
  scroller: RefObject<HTMLElement | null>;
};

/** The runs by day. Those that come while one reads wait above. */
export function CronRunHistoryList(props: CronRunHistoryListProps) {
  const { runs, agentName, onOpen, onRetry, retryPending, retryDisabled = false, scroller } = props;
  const rows = useMemo(() => groupCronRunsByDay(runs).flatMap((day) => day.runs), [runs]);
  const newest = rows[0] && cronRunKey(rows[0]);
  // For the one time that new rows are drawn, all others keep their place.
  const before = useDeferredValue(newest);
  return (
    <Virtualizer data={rows} itemSize={ROW_PX} scrollRef={scroller} shift={before !== newest}>
      {(run) => (
        <CronRunRow
          key={cronRunKey(run)}
          run={run}
          agentName={agentName(run.agent_id)}
          onOpen={onOpen}
          onRetry={onRetry}
          retryPending={retryPending.has(run.run_id)}
          retryDisabled={retryDisabled}
        />
      )}
    </Virtualizer>
  );
}

/** Starts failed runs again, each once. */
function useRetries(keep: (run: CronRun, retry: CronRunRetry) => void, refresh: () => unknown) {
  const [pending, setPending] = useState<ReadonlySet<string>>(new Set());
  const running = useRef(new Set<string>());
  const retry = useCallback(
    async (run: CronRun) => {
      const client = getCurrentLocalServerClient();
      const session = captureDeviceSessionScope();
      if (!run.output_file || running.current.has(run.run_id)) return;
      if (!client || !session) return void notify.error(translate("schedule:retry.failed"));
      running.current.add(run.run_id);
      setPending(new Set(running.current));
      try {
        const started = await retryRun(client, run.agent_id, run.job_id, run.output_file);
        if (!session.isCurrent()) return;
        if (started.runStatus === "already_running") notify.info(alreadyRunningText(started.runningSince));
        else keep(run, "retry" in started ? started.retry : { state: "running" });
      } catch (error) {
        if (session.isCurrent())
          notify.error(taskFailureText(error, translate("schedule:retry.failed")), { cause: error });
      } finally {
        running.current.delete(run.run_id);
        setPending(new Set(running.current));
        refresh();
      }
    },
    [keep, refresh],
  );
  return { pending, retry };
}

type CronRunHistoryProps = {
  chosen: readonly CronRunFilterOption[];
  onFacets: (options: CronRunFilterOption[]) => void;
  agentName: (agentId: string) => string;
  onOpen: (run: CronRun) => void;
  scroller: RefObject<HTMLElement | null>;
};

/** What all tasks have done, the last first. */
export function CronRunHistory({ chosen, onFacets, agentName, onOpen, scroller }: CronRunHistoryProps) {
  const { t } = useTranslation("schedule");
  const client = useStandingLocalServerClient();
  const { history, facets, isBusy, canLoadMore, loadMore, refresh, keepRetry, retry } = useCronRuns(client, chosen);
  useEffect(() => installPlannerRefreshSchedule(() => refresh()), [refresh]);
  useEffect(() => onFacets(buildCronRunFilterOptions(facets)), [facets, onFacets]);
  const retries = useRetries(keepRetry, refresh);
  const awaited = (history?.runs.findLastIndex((run) => run.retry?.state === "running") ?? -1) + 1;
  useLookAgain(awaited > 0 && 5000, () => void refresh(awaited));
  const shown = useMemo(() => history?.runs.slice(0, history.visibleCount) ?? [], [history]);

  if (!client) return <DataUnavailableState className="flex-1" availability="unavailable" />;
  if (!history) return <HistorySkeleton />;
  if (history.isUnsupported) return <EmptyState className="flex-1" icon={CloudOff} title={history.error} />;
  if (history.error && !shown.length)
    return <DataUnavailableState className="flex-1" availability="failed" message={history.error} onAction={retry} />;
  if (!shown.length)
    return (
      <EmptyState
        className="flex-1"
        icon={CalendarClock}
        title={t("history.empty")}
        description={t("history.emptyNote")}
      />
    );
  return (
    <div className="isolate">
      {history.skipped.length > 0 && <p className="py-2 text-footnote text-tertiary">{t("history.skipped")}</p>}
      <CronRunHistoryList
        key={history.key}
        runs={shown}
        agentName={agentName}
        onOpen={onOpen}
        onRetry={retries.retry}
        retryPending={retries.pending}
        scroller={scroller}
      />
      <div className="flex min-h-16 items-center justify-center gap-3 text-footnote text-tertiary">
        {history.error && <p role="alert">{history.error}</p>}
        {canLoadMore && (
          <Button variant="outline" size="sm" busy={isBusy} onClick={loadMore}>
            {t("history.more")}
          </Button>
        )}
      </div>
    </div>
  );
}

const HistorySkeleton = () => (
  <div role="status">
    {["w-2/5", "w-1/3", "w-1/2", "w-1/4", "w-2/5", "w-1/3"].map((width, at) => (
      <div key={at} className="flex h-16.5 flex-col justify-center gap-2 border-b border-line">
        <Skeleton className={`h-3.5 ${width}`} />
        <Skeleton className="h-3 w-1/2" />
      </div>
    ))}
  </div>
);
