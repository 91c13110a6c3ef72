import { ArrowDownUp } from "lucide-react";
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { Virtualizer, type VirtualizerHandle } from "virtua";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { farPlace } from "#src/components/ui/far-place.ts";
import { takeFocusOnceDrawn } from "#src/components/ui/overlay/focus.ts";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { useToday } from "#src/hooks/use-today.ts";
import { useViewportWidth } from "#src/hooks/use-viewport-width.ts";
import { useTranslation } from "#src/i18n/transfer.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import {
  type CenterTab,
  type CenterTask,
  hasEnded,
  selectClearableTasks,
  useTaskCenterStore,
} from "#src/stores/task-center/index.ts";
import { SystemProcessing } from "./system-processing.tsx";
import { TaskDetail } from "./task-detail.tsx";
import { TaskRow } from "./task-row.tsx";
import { isFailure } from "./task-texts.ts";
import { useRetryCountdownClock } from "./use-retry-countdown.ts";
import { runTaskAction, tellTransferFailure } from "./use-task-actions.ts";

const TABS: readonly CenterTab[] = ["upload", "download", "task"];
/** Below this, list and task take turns. */
const BOTH_SIDES = 900;
const MARKED = "[data-task][aria-selected='true']";

/** What the user most likely came for. */
const firstToShow = (tasks: readonly CenterTask[]) =>
  tasks.find(isFailure) ?? tasks.find(({ status }) => status === "running") ?? tasks[0];

/** The tabs with their lists, and beside them the chosen task. */
export function PanelTransferList() {
  const { t } = useTranslation("transfer");
  const {
    tasks,
    backgroundTasks,
    activeTab,
    selectedTaskId,
    modalView,
    syncBackgroundTasks,
    markTransferStatusesSeen,
  } = useTaskCenterStore();
  const client = useStandingLocalServerClient();
  const confirm = useConfirm();
  // Whoever opens the list sees what is true now.
  useEffect(() => syncBackgroundTasks(client), [client, syncBackgroundTasks]);
  const onLook = useEffectEvent((_tasks: readonly CenterTask[]) => markTransferStatusesSeen());
  useEffect(() => onLook(tasks), [tasks]);

  const ofTab = (tab: CenterTab) => (tab === "task" ? backgroundTasks : tasks.filter(({ type }) => type === tab));
  const shown = ofTab(activeTab);
  const [lastId, setLastId] = useState<string>();
  const withId = (wanted?: string | null) => shown.find(({ id }) => id === wanted);
  // What nobody has chosen stays as well: another one that ends or fails would come under a press on "Cancel".
  const selected = withId(selectedTaskId) ?? withId(lastId) ?? firstToShow(shown);
  if (selected?.id !== lastId) setLastId(selected?.id);
  const now = useRetryCountdownClock(shown);
  const isWide = useViewportWidth() >= BOTH_SIDES;
  const [isOpen, setOpen] = useState(modalView === "detail");
  const mark = (id: string) => useTaskCenterStore.setState({ selectedTaskId: id });
  const open = (id: string) => {
    mark(id);
    setOpen(true);
  };
  const done = selectClearableTasks(shown, "completed");
  const failed = selectClearableTasks(shown, "failed");
  const remove = (tasks: readonly CenterTask[]) => Promise.all(tasks.map((task) => runTaskAction(task, "remove")));
  const clear = async () => {
    if (done.length > 0)
      return activeTab === "task" ? remove(done) : useTaskCenterStore.getState().clearTasks(activeTab);
    const isSure = await confirm({
      title: t("clearQuestion.title", { count: failed.length }),
      description: t("clearQuestion.text"),
      confirmLabel: t("clearQuestion.remove"),
      cancelLabel: t("clearQuestion.keep"),
    });
    // What has failed meanwhile stays.
    return isSure && remove(failed);
  };
  return (
    <div className="flex h-full min-h-0 flex-col overflow-y-auto">
      <div className="flex shrink-0 items-center border-b border-line px-6">
        <Tabs
          ariaLabel={t("title")}
          value={activeTab}
          className="flex-1 border-none"
          onChange={(tab) => useTaskCenterStore.setState({ activeTab: tab as CenterTab, selectedTaskId: null })}
          items={TABS.map((tab) => {
            const underWay = ofTab(tab).filter((task) => !hasEnded(task)).length;
            return {
              id: tab,
              label: (
                <>
                  {t(`tab.${tab}`)}
                  {underWay > 0 && <span className="ml-1.5 text-footnote font-normal text-secondary">{underWay}</span>}
                </>
              ),
            };
          })}
        />
        {done.length + failed.length > 0 && (
          <Button variant="ghost" size="sm" className="-mr-3" onClick={() => void clear().catch(tellTransferFailure)}>
            {t(done.length > 0 ? "clearFinished" : "clearFailed")}
          </Button>
        )}
      </div>
      {selected ? (
        <div
          className={cn("flex flex-1", activeTab === "task" ? "min-h-60" : "min-h-0")}
          // Who comes back from a task is at its row again.
          data-focus-home={isWide ? undefined : MARKED}
        >
          {(isWide || !isOpen) && (
            <TaskList
              tasks={shown}
              selected={selected.id}
              now={now}
              label={t(`tab.${activeTab}`)}
              onMark={mark}
              onOpen={open}
            />
          )}
          {(isWide || isOpen) && (
            <TaskDetail task={selected} now={now} onBack={isWide ? undefined : () => setOpen(false)} />
          )}
        </div>
      ) : (
        <EmptyState
          className="flex-1"
          icon={ArrowDownUp}
          title={t(`empty.${activeTab}`)}
          description={t(`empty.${activeTab}Hint`)}
        />
      )}
      {activeTab === "task" && client && <SystemProcessing key={client.deviceSn} client={client} />}
    </div>
  );
}

type TaskListProps = {
  tasks: readonly CenterTask[];
  selected: string;
  now: number | undefined;
  label: string;
  onMark: (id: string) => void;
  onOpen: (id: string) => void;
};

const ROW_PX = 60;
const STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** Thousands of rows, of which those in sight are drawn. */
function TaskList({ tasks, selected, now, label, onMark, onOpen }: TaskListProps) {
  const today = useToday();
  const list = useRef<VirtualizerHandle>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const place = tasks.findIndex(({ id }) => id === selected);
  const showPlace = useEffectEvent(() => list.current?.scrollToIndex(place, { align: "nearest" }));
  useEffect(() => {
    // Not handed on: what the list answers is no way to end this.
    showPlace();
  }, []);
  const move = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    const rows = (scroller.current?.clientHeight ?? 0) / ROW_PX;
    // The row with the focus: another one may still be the chosen one.
    const from = tasks.findIndex(({ id }) => id === (event.target as HTMLElement).dataset["task"]);
    const next = step ? from + step : farPlace(event.key, from, { count: tasks.length, rows });
    if (next === undefined || from < 0) return;
    event.preventDefault();
    const id = tasks[next]?.id;
    if (id === undefined) return;
    onMark(id);
    list.current?.scrollToIndex(next, { align: "nearest" });
    takeFocusOnceDrawn(() => scroller.current?.querySelector(`[data-task="${CSS.escape(id)}"]`));
  };
  return (
    <div
      ref={scroller}
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      className={cn("min-w-0 flex-1 overflow-y-auto border-line p-3 [overflow-anchor:none] not-last:border-r")}
      onKeyDown={move}
    >
      <Virtualizer ref={list} itemSize={ROW_PX} startMargin={12} data={tasks} keepMounted={[place]}>
        {(task) => (
          <TaskRow
            key={task.id}
            task={task}
            selected={task.id === selected}
            today={today}
            now={task.autoRetry ? now : undefined}
            onSelect={onOpen}
          />
        )}
      </Virtualizer>
    </div>
  );
}
