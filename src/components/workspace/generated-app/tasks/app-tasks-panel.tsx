import {
  Ban,
  CalendarClock,
  CircleCheck,
  CircleHelp,
  CircleMinus,
  CircleX,
  Clock,
  Hand,
  type LucideIcon,
  Zap,
} from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import type { ActiveRun, AppTask, TaskRun } from "#src/services/apps/beside/tasks.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatNextRun } from "#src/utils/schedule/schedule-text.ts";
import { deviceTimezone } from "#src/utils/schedule/zones.ts";
import { Spinner } from "../details/spinner.tsx";
import { AgentTask } from "./agent-task.tsx";
import { NothingHere } from "../sidebar/nothing-here.tsx";
import { describeTaskTrigger, runTime, taskDisplayName, type TriggerKind, triggerKindOf } from "./texts.ts";
import { useTaskBoard } from "./use-task-board.ts";

const triggers: Record<TriggerKind, LucideIcon> = { schedule: Clock, event: Zap, manual: Hand, unknown: CircleHelp };

const TriggerIcon = ({ kind }: { kind: TriggerKind }) => {
  const Icon = triggers[kind];
  return <Icon aria-hidden size={12} strokeWidth={1.75} className="shrink-0" />;
};

/** How a run that the device makes by itself can end. */
const DIRECT_RUN_META = {
  ok: { Icon: CircleCheck, colour: "text-success" },
  failed: { Icon: CircleX, colour: "text-error" },
  skipped: { Icon: Ban, colour: "text-tertiary" },
} as const;
type RunKind = keyof typeof DIRECT_RUN_META;
const runKindOf = (status: string): RunKind | undefined => {
  if (status === "ok" || status === "success" || status === "succeeded") return "ok";
  if (status === "failed" || status === "error" || status === "timeout") return "failed";
  return status === "skipped" || status === "cancelled" ? "skipped" : undefined;
};

type AppTasksPanelProps = {
  client: LocalServerClient;
  appName: string;
  /** Who works for the app, and does those of its tasks that the device doesn't run by itself. */
  agentId: string | undefined;
  openChat: () => void;
};

const idOf = ({ spec_id, name }: AppTask) => spec_id || name;

/** What an app does by itself, with its runs. It follows them while they happen. */
export function AppTasksPanel(props: AppTasksPanelProps) {
  const [attempt, setAttempt] = useState(0);
  return <TaskBoard key={attempt} {...props} retry={() => setAttempt(attempt + 1)} />;
}

function TaskBoard({ client, appName, agentId, openChat, retry }: AppTasksPanelProps & { retry: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  const { tasks, trouble } = useTaskBoard(client, appName);
  const [selected, setSelected] = useState<string>();
  const again = (
    <Button variant="outline" size="sm" onClick={retry}>
      {t("common:retry")}
    </Button>
  );
  if (!tasks) {
    if (trouble)
      return (
        <NothingHere icon={CalendarClock} title={t("apps:tasks.failed")}>
          {trouble === "over" && again}
        </NothingHere>
      );
    return (
      <div role="status" aria-label={t("apps:tasks.loading")} className="grid flex-1 place-items-center">
        <Mark state="working" size={26} />
      </div>
    );
  }
  if (!tasks.length) return <NothingHere icon={CalendarClock} title={t("apps:tasks.empty")} />;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-4 pt-4 pb-8">
      {trouble && (
        <div role="status" className="mb-3 flex items-center gap-3 px-2 text-footnote text-warning">
          <span className="min-w-0 flex-1">{t("apps:tasks.old")}</span>
          {trouble === "over" && again}
        </div>
      )}
      <ul className="grid grid-cols-[minmax(0,1fr)] gap-1">
        {tasks.map((task, at) => {
          const id = idOf(task);
          // Only those of the same name are counted: whatever comes or goes above leaves what is open as it is.
          const key = `${id} ${tasks.slice(0, at).filter((one) => idOf(one) === id).length}`;
          const isOpen = selected === key;
          return (
            <li key={key} className={cn("rounded-card", isOpen && "bg-fill")}>
              <TaskCard task={task} isOpen={isOpen} onToggle={() => setSelected(isOpen ? undefined : key)} />
              {isOpen &&
                (task.executor === "app" || !agentId ? (
                  <TaskHistory task={task} />
                ) : (
                  <AgentTask client={client} agentId={agentId} task={task} openChat={openChat}>
                    <TaskHistory task={task} />
                  </AgentTask>
                ))}
            </li>
          );
        })}
      </ul>
    </div>
  );
}

function TaskCard({ task, isOpen, onToggle }: { task: AppTask; isOpen: boolean; onToggle: () => void }) {
  const { t } = useTranslation(["common", "apps"]);
  const next = formatNextRun(task.next_run_at, task.timezone || deviceTimezone());
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      className="block w-full cursor-pointer rounded-card px-3 py-2.5 text-left hover:bg-fill"
      onClick={onToggle}
    >
      <span className="block truncate text-small font-medium">{taskDisplayName(task)}</span>
      <span className="mt-0.5 flex items-center gap-1.5 text-footnote text-secondary">
        <TriggerIcon kind={triggerKindOf(task)} />
        <span className="min-w-0">{describeTaskTrigger(task)}</span>
      </span>
      {task.active_run ? (
        <span className="mt-0.5 flex items-center gap-1.5 text-caption text-secondary">
          <Spinner className="size-3" />
          {t("apps:tasks.runsNow")}
        </span>
      ) : (
        <DirectLastRunLine task={task} />
      )}
      {next && !task.active_run && (
        <span className="mt-0.5 block text-caption text-tertiary">{t("apps:tasks.next", { at: next })}</span>
      )}
    </button>
  );
}

function DirectLastRunLine({ task }: { task: AppTask }) {
  const { t } = useTranslation(["common", "apps"]);
  const { last_run_at, last_result, last_error, timezone } = task;
  if (!last_run_at && triggerKindOf(task) !== "event") return null;
  const kind = last_run_at ? runKindOf(last_result) : undefined;
  const at = formatNextRun(last_run_at, timezone || deviceTimezone());
  const parts = last_run_at
    ? [t("apps:tasks.lastRun", { at }), kind && t(`apps:tasks.result.${kind}`), kind === "failed" && last_error.trim()]
    : [t("apps:tasks.neverRan")];
  const text = parts.filter(Boolean).join(" · ");
  const { Icon, colour } = kind ? DIRECT_RUN_META[kind] : { Icon: CircleMinus, colour: "text-tertiary" };
  return (
    <span
      data-last-result={kind ?? "none"}
      title={kind === "failed" ? text : undefined}
      className="mt-0.5 flex items-center gap-1.5 text-caption text-tertiary"
    >
      <Icon aria-hidden size={12} strokeWidth={1.75} className={cn("shrink-0", colour)} />
      <span className="min-w-0 truncate">{text}</span>
    </span>
  );
}

/** What the device runs by itself can only be changed by an agent that changes the app. */
function TaskHistory({ task }: { task: AppTask }) {
  const { t } = useTranslation(["common", "apps"]);
  const { active_run: active, recent_runs: runs, timezone } = task;
  const zone = timezone || deviceTimezone();
  return (
    <div className="px-3 pb-3">
      <p className="pb-2 text-caption text-tertiary">
        {t(task.executor === "app" ? "apps:tasks.appRun.note" : "apps:tasks.agentRun.note")}
      </p>
      {!active && !runs.length && <p className="text-footnote text-tertiary">{t("apps:tasks.historyEmpty")}</p>}
      <ul className="grid grid-cols-[minmax(0,1fr)] gap-1">
        {active && <ActiveRunRow run={active} timezone={zone} />}
        {runs.map((run, at) => (
          <DirectRunRow key={`${run.at} ${runs.length - at}`} run={run} timezone={zone} />
        ))}
      </ul>
    </div>
  );
}

const rowStyle = "flex h-8 items-center gap-2.5 rounded-control bg-surface px-2.5 text-caption";

function ActiveRunRow({ run, timezone }: { run: ActiveRun; timezone: string }) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <li data-active-run="" className={rowStyle}>
      <span className="text-secondary tabular-nums">{runTime(run.started_at || run.triggered_at, timezone)}</span>
      <Spinner className="size-3" />
      <span className="text-secondary">
        {t(run.phase === "queued" ? "apps:tasks.phase.queued" : "apps:tasks.phase.running")}
      </span>
    </li>
  );
}

function DirectRunRow({ run, timezone }: { run: TaskRun; timezone: string }) {
  const { t } = useTranslation(["common", "apps"]);
  const kind = runKindOf(run.status);
  const { Icon, colour } = kind ? DIRECT_RUN_META[kind] : { Icon: CircleMinus, colour: "text-tertiary" };
  const error = run.error.trim();
  return (
    <li className={rowStyle}>
      <span className="shrink-0 text-secondary tabular-nums">{runTime(run.at, timezone)}</span>
      <span className={cn("flex shrink-0 items-center gap-1", colour)}>
        <Icon aria-hidden size={12} strokeWidth={1.75} />
        {kind ? t(`apps:tasks.result.${kind}`) : run.status}
      </span>
      {run.attempts > 1 && (
        <span className="shrink-0 text-tertiary">{t("apps:tasks.appRun.attempts", { count: run.attempts })}</span>
      )}
      {error && (
        <span title={error} className={cn("min-w-0 truncate", kind === "failed" ? "text-error" : "text-tertiary")}>
          {error}
        </span>
      )}
    </li>
  );
}
