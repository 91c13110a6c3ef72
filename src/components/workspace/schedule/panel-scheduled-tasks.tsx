import { Clock, X } from "lucide-react";
import { useCallback, useMemo, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useScheduledTasks } from "#src/hooks/use-scheduled-tasks.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import { useDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { orvellJobScopedKey } from "#src/utils/schedule/job.ts";
import { agentNameOf } from "./detail/detail-pane.tsx";
import { TaskDetailDialog } from "./detail/task-detail-dialog.tsx";
import { findTasks } from "./list/find-tasks.ts";
import { TaskList } from "./list/task-list.tsx";
import { TodayCardList, todayItems } from "./list/today-cards.tsx";
import { NewTaskButton } from "./new-task.tsx";
import { useQuarter } from "./use-quarter.ts";
import type { LeaveForNavigation } from "./use-task-conversation.ts";
import { useTaskPanel } from "./use-task-panel.tsx";

type ViewChipProps = { active: boolean; label: string; count: number; onClick: () => void };

const ViewChip = ({ active, label, count, onClick }: ViewChipProps) => (
  <button
    type="button"
    aria-pressed={active}
    className={cn(
      "flex h-8 cursor-pointer items-center gap-1.5 rounded-full px-3 text-footnote text-secondary hover:bg-fill",
      active && "bg-fill text-primary",
    )}
    onClick={onClick}
  >
    {label}
    <span className={cn("text-caption tabular-nums", active ? "text-success" : "text-tertiary")}>{count}</span>
  </button>
);

type PanelScheduledTasksProps = {
  /** Whose tasks these are. */
  defaultAgentId: string;
  /** The host has a header of its own. */
  embedded?: boolean;
  onClose?: () => void;
  /** Runs a step that leads away; the host may have to close before. */
  onNavigateAway?: LeaveForNavigation;
};

/** The tasks of one agent, within its settings. */
export function PanelScheduledTasks(props: PanelScheduledTasksProps) {
  const { defaultAgentId: agentId, embedded = false, onClose, onNavigateAway } = props;
  const { t } = useTranslation(["schedule", "common"]);
  const zone = useDeviceTimezone();
  const now = useQuarter();
  const agents = useWorkspaceStore((state) => state.agents);
  const { ordered, availability, error, refresh } = useScheduledTasks();
  const { rowActions, busy, create, dialogs } = useTaskPanel(agentId, { leave: onNavigateAway });
  const [view, setView] = useState<"all" | "today">("all");
  const [openKey, setOpenKey] = useState<string>();
  const scroller = useRef<HTMLDivElement>(null);
  const agentName = useCallback((id: string) => agentNameOf(agents, id), [agents]);
  const tasks = useMemo(() => findTasks(ordered, { query: "", agentId, agentName }), [ordered, agentId, agentName]);
  const today = todayItems(tasks, zone, now);
  const actions = useMemo(
    () => ({ ...rowActions, open: (job: (typeof tasks)[number]) => setOpenKey(orvellJobScopedKey(job)) }),
    [rowActions],
  );
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {!embedded && (
        <header className="flex h-14 shrink-0 items-center gap-2 border-b border-line px-6">
          <Clock className="size-4 text-rest" strokeWidth={1.75} aria-hidden />
          <h2 className="text-small font-semibold">{t("schedule:pageTitle")}</h2>
          {onClose && (
            <Button
              variant="ghost"
              size="toolbar-icon"
              aria-label={t("common:close")}
              className="ml-auto"
              onClick={onClose}
            >
              <X />
            </Button>
          )}
        </header>
      )}
      <div ref={scroller} className="min-h-0 flex-1 scroll-body pt-3 pb-6">
        <div className="mb-2 flex items-center gap-1">
          <ViewChip
            active={view === "all"}
            label={t("schedule:tabs.tasks")}
            count={tasks.length}
            onClick={() => setView("all")}
          />
          <ViewChip
            active={view === "today"}
            label={t("schedule:day.today")}
            count={today.length}
            onClick={() => setView("today")}
          />
          <span className="ml-auto">
            <NewTaskButton look="outline" onChoose={create} />
          </span>
        </div>
        {view === "today" && availability === "ready" ? (
          <TodayCardList items={today} agentName={agentName} openKey={openKey} onSelect={actions.open} />
        ) : (
          <TaskList
            tasks={tasks}
            count={tasks.length}
            availability={availability}
            error={error}
            agentName={agentName}
            timezone={zone}
            now={now}
            openKey={openKey}
            busy={busy}
            actions={actions}
            scroller={scroller}
            newTask={null}
            onRetry={refresh}
          />
        )}
      </div>
      <TaskDetailDialog
        open={openKey !== undefined}
        job={tasks.find((job) => orvellJobScopedKey(job) === openKey)}
        isBusy={busy.length > 0}
        onClose={() => setOpenKey(undefined)}
        actions={rowActions}
      />
      {dialogs}
    </div>
  );
}
