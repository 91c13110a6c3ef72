import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { SheetBeside } from "#src/components/workspace/beside/sheet-beside.tsx";
import { useScheduledTasks } from "#src/hooks/use-scheduled-tasks.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { isForeignZone, useDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { isUnreadable } from "#src/utils/data-availability.ts";
import { orvellJobScopedKey } from "#src/utils/schedule/job.ts";
import { zoneName } from "#src/utils/schedule/zones.ts";
import type { CronRunFilterOption } from "#src/utils/schedule/runs/run-window.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { agentNameOf } from "./detail/detail-pane.tsx";
import { TaskDiscussionDrawer } from "./detail/task-discussion.tsx";
import { TaskDetailPage } from "./detail/task-detail-page.tsx";
import { ScheduleSelectField } from "./form/schedule-select-field.tsx";
import { CronRunHistory } from "./history/cron-run-history.tsx";
import { RunFilter } from "./history/run-filter.tsx";
import { findTasks } from "./list/find-tasks.ts";
import { TaskList, UnreadTasks } from "./list/task-list.tsx";
import { NewTaskButton } from "./new-task.tsx";
import { PlannerHeader, PlannerTabs } from "./planner-header.tsx";
import { installPlannerRefreshSchedule } from "./refresh-schedule.ts";
import { usePlannerPlace } from "./use-planner-place.ts";
import { useQuarter } from "./use-quarter.ts";
import { agentOf } from "./use-task-actions.ts";
import { useTaskPanel } from "./use-task-panel.tsx";

const ALL = "";
const NONE: CronRunFilterOption[] = [];
const DETAIL_WIDTH = { storageKey: STORAGE_KEYS.taskDetailWidth, cssVar: "--task-detail-width" } as const;

/** The tasks of all agents, what they have done, and the one that is looked at. */
export function ScheduledTasksRoute() {
  return (
    <ModuleFrame variant="vivorAzoru" surface="white">
      <PlannerSchedulePage />
    </ModuleFrame>
  );
}

const Sheet = ({ className, children }: { className?: string; children: ReactNode }) => (
  <div className={cn("flex min-w-0 flex-1 p-2", className)}>
    <section className="flex min-w-0 flex-1 flex-col overflow-hidden rounded-card bg-surface shadow-sheet">
      {children}
    </section>
  </div>
);

function PlannerSchedulePage() {
  const { t } = useTranslation("schedule");
  const isWide = useBreakpoint("xl");
  const { view, setView, openKey, locator, show, close, showRun } = usePlannerPlace(isWide);
  const zone = useDeviceTimezone();
  const now = useQuarter();
  const agents = useWorkspaceStore((state) => state.agents);
  const { ordered, availability, error, refresh } = useScheduledTasks();
  const scroller = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState("");
  const [chosenAgent, setChosenAgent] = useState(ALL);
  // What was chosen on another device names nothing here, though ids may be the same.
  const deviceSn = useConnectionStore(({ targetSn }) => targetSn);
  const [choice, setChoice] = useState<{ deviceSn: string | null; runs: CronRunFilterOption[] }>();
  const chosenRuns = choice && choice.deviceSn === deviceSn ? choice.runs : NONE;
  const [runOptions, setRunOptions] = useState<CronRunFilterOption[]>([]);
  const [discussed, setDiscussed] = useState<string>();
  const owners = useMemo(() => [...new Set(ordered.map(agentOf))], [ordered]);
  // With its last task an agent leaves the filter, and the filter itself may go.
  const ofAgent = owners.includes(chosenAgent) ? chosenAgent : ALL;
  const { rowActions, busy, create, dialogs } = useTaskPanel(ofAgent || undefined, { onRemoved: close });
  useEffect(() => installPlannerRefreshSchedule(refresh), [refresh]);

  const agentName = useCallback((id: string) => agentNameOf(agents, id), [agents]);
  const listActions = useMemo(() => ({ ...rowActions, open: show }), [rowActions, show]);
  const found = useMemo(
    () => findTasks(ordered, { query, agentId: ofAgent, agentName }),
    [ordered, query, ofAgent, agentName],
  );
  const isTasks = view === "tasks";

  const agentFilter = owners.length > 1 && (
    <ScheduleSelectField
      label={t("filter.label")}
      value={ofAgent}
      options={[{ key: ALL, label: t("filter.all") }, ...owners.map((id) => ({ key: id, label: agentName(id) }))]}
      onSelect={setChosenAgent}
      placement="bottomRight"
    />
  );
  const runFilter = (
    <RunFilter
      options={runOptions}
      chosen={chosenRuns}
      agentName={agentName}
      onChange={(runs) => setChoice({ deviceSn, runs })}
    />
  );
  const opened = openKey === undefined ? undefined : ordered.find((job) => orvellJobScopedKey(job) === openKey);
  // Three sheets are too many: the talk takes the list's place until it is closed.
  const isDiscussing = opened !== undefined && discussed === openKey;
  const isBeside = isWide && !isDiscussing;
  const detail = openKey !== undefined && (
    <TaskDetailPage
      key={`${deviceSn} ${openKey} ${locator?.runId ?? ""}`}
      job={opened}
      isLoading={availability === "loading"}
      unread={isUnreadable(availability) && <UnreadTasks availability={availability} error={error} onRetry={refresh} />}
      isBeside={isBeside}
      isBusy={busy.some((key) => key.endsWith(openKey))}
      runLocator={locator}
      onBack={() => {
        setDiscussed(undefined);
        show();
      }}
      onDiscuss={isDiscussing ? undefined : () => setDiscussed(openKey)}
      actions={rowActions}
    />
  );

  return (
    <div className="relative flex min-h-0 min-w-0 flex-1 bg-canvas">
      <Sheet className={detail && !isBeside ? "hidden" : ""}>
        <PlannerHeader query={query} onQuery={isTasks ? setQuery : undefined}>
          <NewTaskButton onChoose={create} />
        </PlannerHeader>
        <div ref={scroller} className="min-h-0 flex-1 scroll-body scroll-pt-14">
          {/* As wide as the page's bar, so that nothing moves aside when a task opens. */}
          <div className="flex min-h-full w-full flex-col pt-2 pb-8">
            <PlannerTabs
              view={view}
              onChange={setView}
              count={ordered.length}
              filter={isTasks ? agentFilter : runFilter}
            />
            {isForeignZone(zone) && (
              <p className="pt-1 pb-2 text-caption text-tertiary">{t("zoneNote", { zone: zoneName(zone) })}</p>
            )}
            {isTasks ? (
              <TaskList
                tasks={found}
                count={ordered.length}
                availability={availability}
                error={error}
                agentName={agentName}
                timezone={zone}
                now={now}
                openKey={openKey}
                busy={busy}
                actions={listActions}
                scroller={scroller}
                newTask={<NewTaskButton look="outline" onChoose={create} />}
                onRetry={refresh}
              />
            ) : (
              <CronRunHistory
                chosen={chosenRuns}
                onFacets={setRunOptions}
                agentName={agentName}
                onOpen={showRun}
                scroller={scroller}
              />
            )}
          </div>
        </div>
      </Sheet>
      {detail && (
        // One place for both, so that what is read and unfolded in it stays.
        <SheetBeside
          label={t("taskDetail.title")}
          resizeLabel={t("taskDetail.resize")}
          width={DETAIL_WIDTH}
          mostFraction={0.5}
          isAlone={!isBeside}
        >
          {detail}
        </SheetBeside>
      )}
      {opened && (
        <TaskDiscussionDrawer
          key={`${deviceSn} ${openKey}`}
          open={isDiscussing}
          onOpenChange={(open) => setDiscussed(open ? openKey : undefined)}
          label={opened.name}
          job={opened}
        />
      )}
      {dialogs}
    </div>
  );
}
