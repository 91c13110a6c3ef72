import { CalendarClock, SearchX } from "lucide-react";
import { type ReactNode, type RefObject, useMemo } from "react";
import { Virtualizer } from "virtua";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useFocusedRow } from "#src/hooks/use-marked-rows.tsx";
import { t, useTranslation } from "#src/i18n/schedule.ts";
import { deviceFailureText } from "#src/services/local-server/index.ts";
import { type DataAvailability, isUnreadable } from "#src/utils/data-availability.ts";
import { isJobOn, type OrvellJob, orvellJobScopedKey } from "#src/utils/schedule/job.ts";
import { agentOf } from "../use-task-actions.ts";
import { TASK_ROW_PX, TaskRow, type TaskRowActions } from "./task-row.tsx";

type TaskListProps = {
  /** In their order. */
  tasks: readonly OrvellJob[];
  /** How many there are without search and filter. */
  count: number;
  availability: DataAvailability;
  error: unknown;
  agentName: (agentId: string) => string;
  timezone: string;
  now: number;
  openKey: string | undefined;
  busy: readonly string[];
  actions: TaskRowActions;
  scroller: RefObject<HTMLElement | null>;
  /** What leads to a first task. */
  newTask: ReactNode;
  onRetry: () => unknown;
};

/** What a screen reader is told once the tasks are there. */
export const tasksLoadedText = (unreadable: boolean, count: number, jobsCount: number): string => {
  if (unreadable) return t("schedule:a11y.listUnavailable");
  return count ? t("schedule:a11y.tasksLoaded", { count }) : t(`schedule:empty.${jobsCount ? "noMatch" : "noTasks"}`);
};

export const TaskList = (props: TaskListProps) => (
  <>
    <p role="status" className="sr-only">
      {props.availability !== "loading" &&
        tasksLoadedText(isUnreadable(props.availability), props.tasks.length, props.count)}
    </p>
    <Rows {...props} />
  </>
);

/** In the place of tasks of which nobody knows now whether they are there. */
export const UnreadTasks = ({
  availability,
  error,
  onRetry,
}: Pick<TaskListProps, "availability" | "error" | "onRetry">) => (
  <DataUnavailableState
    className="h-full"
    availability={availability}
    message={deviceFailureText(error)}
    onAction={availability === "failed" ? onRetry : undefined}
  />
);

/** Only the rows in view are drawn. */
function Rows(props: TaskListProps) {
  const { tasks, count, availability, error, agentName, timezone, now, openKey, busy, actions, scroller } = props;
  const { t } = useTranslation("schedule");
  const rows = useMemo(() => {
    const running = tasks.filter(isJobOn);
    const resting = tasks.filter((job) => !isJobOn(job));
    return running.length && resting.length ? [...running, null, ...resting] : tasks;
  }, [tasks]);
  const focused = useFocusedRow(scroller, rows.length);
  if (availability === "loading") return <TaskListSkeleton />;
  if (availability !== "ready")
    return <UnreadTasks availability={availability} error={error} onRetry={props.onRetry} />;
  if (!count)
    return (
      <EmptyState
        className="h-full"
        icon={CalendarClock}
        title={t("empty.noTasks")}
        description={t("empty.noTasksNote")}
        action={props.newTask}
      />
    );
  if (!tasks.length) return <EmptyState className="h-full" icon={SearchX} title={t("empty.noMatch")} />;
  return (
    <div>
      <Virtualizer data={rows} itemSize={TASK_ROW_PX} scrollRef={scroller} {...focused}>
        {(job) =>
          job ? (
            <TaskRow
              key={orvellJobScopedKey(job)}
              job={job}
              agentName={agentName(agentOf(job))}
              timezone={timezone}
              now={now}
              isOpen={orvellJobScopedKey(job) === openKey}
              isBusy={busy.some((key) => key.endsWith(orvellJobScopedKey(job)))}
              actions={actions}
            />
          ) : (
            <h2 key="resting" className="flex h-12 items-end pb-2 text-footnote font-medium text-secondary">
              {t("resting")}
            </h2>
          )
        }
      </Virtualizer>
    </div>
  );
}

const TaskListSkeleton = () => (
  <div role="status">
    {["w-2/5", "w-1/3", "w-1/2", "w-1/4", "w-2/5"].map((width, at) => (
      <div key={at} className="flex h-15 flex-col justify-center gap-2">
        <Skeleton className={`h-3.5 ${width}`} />
        <Skeleton className="h-3 w-40" />
      </div>
    ))}
  </div>
);
