import { useNavigate, useSearch } from "@tanstack/react-router";
import { Search } from "lucide-react";
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useFocusReturn } from "#src/components/ui/overlay/use-focus-return.ts";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { SheetBeside } from "#src/components/workspace/beside/sheet-beside.tsx";
import { useScheduledTasks } from "#src/hooks/use-scheduled-tasks.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { isForeignZone, useDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { type OrvellJob, orvellJobScopedKey, taskKey } from "#src/utils/schedule/job.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { agentNameOf, DetailPane } from "./detail/detail-pane.tsx";
import { TaskDetailPlaceholderPage, TaskHeader, TaskMenu } from "./detail/detail-page.tsx";
import { ScheduledTaskEditDialog } from "./form/edit-dialog.tsx";
import { ScheduleSelectField } from "./form/schedule-select-field.tsx";
import { TaskList } from "./list/task-list.tsx";
import { findTasks } from "./list/find-tasks.ts";
import { CreateByFormDialog, CreateInChatDialog, NewTaskButton } from "./new-task.tsx";
import { installPlannerRefreshSchedule } from "./refresh-schedule.ts";
import { useQuarter } from "./use-quarter.ts";
import { agentOf, useTaskActions } from "./use-task-actions.ts";
import { useTaskConversation } from "./use-task-conversation.ts";

const ALL = "";

/** The tasks of all agents, and the one that is looked at. */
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
  const { agentId, jobId } = useSearch({ from: "/workspace/schedules" });
  const navigate = useNavigate({ from: "/workspace/schedules" });
  const isWide = useBreakpoint("xl");
  const client = useLocalServerClient();
  const zone = useDeviceTimezone();
  const now = useQuarter();
  const agents = useWorkspaceStore((state) => state.agents);
  const { ordered, availability, error, refresh } = useScheduledTasks();
  const { actions, busy } = useTaskActions();
  const conversation = useTaskConversation();
  const scroller = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState("");
  const [isSearching, setSearching] = useState(false);
  const [ofAgent, setOfAgent] = useState(ALL);
  const [creating, setCreating] = useState<"chat" | "form">();
  const [edited, setEdited] = useState<{ job: OrvellJob; deviceSn: string | undefined }>();
  useEffect(() => installPlannerRefreshSchedule(() => void refresh()), [refresh]);

  const openKey = agentId && jobId ? taskKey(agentId, jobId) : undefined;
  const opened = openKey === undefined ? undefined : ordered.find((job) => orvellJobScopedKey(job) === openKey);
  const show = useCallback(
    (job?: OrvellJob) =>
      void navigate({ search: job ? { agentId: agentOf(job), jobId: job.id } : {}, replace: Boolean(job) && isWide }),
    [navigate, isWide],
  );
  const edit = useCallback((job: OrvellJob) => setEdited({ job, deviceSn: client?.deviceSn }), [client]);
  const agentName = useCallback((id: string) => agentNameOf(agents, id), [agents]);
  const rowActions = useMemo(
    () => ({
      open: show,
      runNow: (job: OrvellJob) => void actions.runNow(job),
      toggle: (job: OrvellJob) => void actions.toggle(job),
      remove: (job: OrvellJob) => void actions.remove(job),
      edit,
      openConversation: (job: OrvellJob) => void conversation.open(job),
    }),
    [show, edit, conversation, actions],
  );
  const found = useMemo(
    () => findTasks(ordered, { query, agentId: ofAgent, agentName }),
    [ordered, query, ofAgent, agentName],
  );
  const owners = useMemo(() => [...new Set(ordered.map(agentOf))], [ordered]);
  const newTask = (look: "main" | "outline") => <NewTaskButton look={look} onChoose={setCreating} />;
  const hasPage = openKey !== undefined && !isWide;

  const detail = openKey !== undefined && (
    <TaskDetail
      key={openKey}
      job={opened}
      isLoading={availability === "loading"}
      isBeside={isWide}
      isBusy={busy.some((key) => key.endsWith(openKey))}
      onBack={() => show()}
      actions={rowActions}
    />
  );

  return (
    <div className="relative flex min-h-0 min-w-0 flex-1 bg-canvas">
      <Sheet className={hasPage ? "hidden" : ""}>
        <DesktopModuleHeader
          start={
            <h1 data-route-focus-anchor="" tabIndex={-1} className="truncate text-small font-semibold outline-none">
              {t("pageTitle")}
            </h1>
          }
          end={
            <>
              {isSearching ? (
                <SearchField
                  // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of the button that was pressed
                  autoFocus
                  value={query}
                  onValueChange={setQuery}
                  placeholder={t("search")}
                  ariaLabel={t("search")}
                  className="h-8 w-44 min-w-0"
                  onClose={() => {
                    setQuery("");
                    setSearching(false);
                  }}
                />
              ) : (
                <Button variant="ghost" size="toolbar-icon" aria-label={t("search")} onClick={() => setSearching(true)}>
                  <Search />
                </Button>
              )}
              {newTask("main")}
            </>
          }
        />
        <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto">
          <div className="mx-auto flex min-h-full w-full max-w-184 flex-col px-6 pt-2 pb-8">
            {(owners.length > 1 || isForeignZone(zone)) && (
              <div className="flex flex-wrap items-center gap-3 pt-1 pb-2 text-caption text-tertiary">
                {owners.length > 1 && (
                  <ScheduleSelectField
                    label={t("filter.label")}
                    value={ofAgent}
                    options={[
                      { key: ALL, label: t("filter.all") },
                      ...owners.map((id) => ({ key: id, label: agentName(id) })),
                    ]}
                    onSelect={setOfAgent}
                  />
                )}
                {isForeignZone(zone) && <p>{t("zoneNote", { zone: zone.replaceAll("_", " ") })}</p>}
              </div>
            )}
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
              actions={rowActions}
              scroller={scroller}
              newTask={newTask("outline")}
              onRetry={() => void refresh()}
            />
          </div>
        </div>
      </Sheet>
      {detail &&
        (isWide ? (
          <SheetBeside
            label={t("taskDetail.title")}
            resizeLabel={t("taskDetail.resize")}
            width={{ storageKey: STORAGE_KEYS.taskDetailWidth, cssVar: "--task-detail-width" }}
            mostFraction={0.5}
          >
            {detail}
          </SheetBeside>
        ) : (
          <Page>{detail}</Page>
        ))}
      {creating === "chat" && (
        <CreateInChatDialog
          agentId={ofAgent || undefined}
          onClose={() => setCreating(undefined)}
          createInChat={conversation.createInChat}
        />
      )}
      {creating === "form" && (
        <CreateByFormDialog agentId={ofAgent || undefined} onClose={() => setCreating(undefined)} />
      )}
      {edited && (
        <ScheduledTaskEditDialog
          open
          job={edited.job}
          delivery={edited.job.deliver_targets && {}}
          onClose={() => setEdited(undefined)}
          onSave={(patch) => actions.save(edited.deviceSn, edited.job, patch)}
        />
      )}
    </div>
  );
}

/** Takes the place of the list, and gives the focus back to it. */
function Page({ children }: { children: ReactNode }) {
  const page = useRef<HTMLDivElement>(null);
  useFocusReturn(page);
  return (
    <div ref={page} className="flex min-w-0 flex-1">
      <Sheet>{children}</Sheet>
    </div>
  );
}

type TaskDetailProps = {
  /** Undefined while it isn't known, or no longer there. */
  job: OrvellJob | undefined;
  isLoading: boolean;
  isBeside: boolean;
  isBusy: boolean;
  onBack: () => void;
  actions: Record<"runNow" | "toggle" | "remove" | "edit" | "openConversation", (job: OrvellJob) => void>;
};

function TaskDetail({ job, isLoading, isBeside, isBusy, onBack, actions }: TaskDetailProps) {
  const { t } = useTranslation("schedule");
  if (!job)
    return <TaskDetailPlaceholderPage state={isLoading ? "loading" : "gone"} onBack={onBack} isBeside={isBeside} />;
  return (
    <>
      <TaskHeader onBack={onBack} isBeside={isBeside}>
        <TaskMenu
          items={[
            { key: "chat", label: t("actions.openConversation"), onClick: () => actions.openConversation(job) },
            { key: "divider", type: "divider" },
            { key: "delete", label: t("actions.delete"), danger: true, onClick: () => actions.remove(job) },
          ]}
        />
      </TaskHeader>
      <DetailPane
        job={job}
        isBusy={isBusy}
        onRunNow={() => actions.runNow(job)}
        onTogglePause={() => actions.toggle(job)}
        onEdit={() => actions.edit(job)}
      />
    </>
  );
}
