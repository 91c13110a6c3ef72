import { Ellipsis, MessageCircle, Pause, Pencil, Play, Power, Trash2 } from "lucide-react";
import { memo, useId } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { ContextMenu } from "#src/components/ui/context-menu.tsx";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import { deriveStatus, isJobOn, type OrvellJob, orvellJobScopedKey, switchOf } from "#src/utils/schedule/job.ts";
import { scheduleToHuman } from "#src/utils/schedule/schedule-text.ts";
import { TaskNext, TaskTrouble } from "./task-state.tsx";

export type TaskRowActions = {
  open: (job: OrvellJob) => void;
  runNow: (job: OrvellJob) => void;
  toggle: (job: OrvellJob) => void;
  edit: (job: OrvellJob) => void;
  openConversation: (job: OrvellJob) => void;
  remove: (job: OrvellJob) => void;
};

type TaskRowProps = {
  job: OrvellJob;
  agentName: string;
  timezone: string;
  /** The day of now, in whose words times are told. */
  now: number;
  isOpen: boolean;
  isBusy: boolean;
  actions: TaskRowActions;
};

export const TASK_ROW_PX = 60;
/** For the menu, which comes under the pointer and for the keyboard, and is always there where nothing can point. */
const MAKES_ROOM =
  "group-hover/row:mr-9 group-has-[:focus-visible]/row:mr-9 group-has-[[aria-expanded=true]]/row:mr-9 touch:mr-9";

function useMenu(job: OrvellJob, isBusy: boolean, actions: TaskRowActions): MenuItem[] {
  const { t } = useTranslation("schedule");
  const status = deriveStatus(job);
  const turn = switchOf(job);
  return [
    {
      key: "run",
      label: t("actions.runNow"),
      icon: <Play />,
      disabled: isBusy || status === "staged",
      onClick: () => actions.runNow(job),
    },
    ...(status === "done"
      ? []
      : [
          {
            key: "toggle",
            label: t(`actions.${turn}`),
            icon: turn === "pause" ? <Pause /> : <Power />,
            disabled: isBusy,
            onClick: () => actions.toggle(job),
          },
        ]),
    { key: "edit", label: t("actions.edit"), icon: <Pencil />, onClick: () => actions.edit(job) },
    {
      key: "chat",
      label: t("actions.openConversation"),
      icon: <MessageCircle />,
      onClick: () => actions.openConversation(job),
    },
    { key: "divider", type: "divider" },
    {
      key: "delete",
      label: t("actions.delete"),
      icon: <Trash2 />,
      danger: true,
      disabled: isBusy,
      onClick: () => actions.remove(job),
    },
  ];
}

/** One task: what it does, when, and what holds it up. */
export const TaskRow = memo(function TaskRow(props: TaskRowProps) {
  const { job, agentName, timezone, now, isOpen, isBusy, actions } = props;
  const { t } = useTranslation("schedule");
  const menu = useMenu(job, isBusy, actions);
  const id = useId();
  const isResting = !isJobOn(job);
  return (
    <ContextMenu items={menu}>
      <div
        data-task={orvellJobScopedKey(job)}
        className={cn(
          "group/row relative -mx-3 flex h-15 flex-col justify-center gap-px rounded-[10px] px-3 transition-colors hover:bg-fill",
          isOpen && "bg-fill-hover hover:bg-fill-hover",
        )}
      >
        <div className="flex h-5 items-center gap-4">
          <button
            type="button"
            data-task-button=""
            data-row-stop=""
            aria-current={isOpen || undefined}
            aria-describedby={`${id}-next ${id}-rule ${id}-trouble`}
            className={cn(
              "min-w-0 flex-1 cursor-pointer truncate text-left text-small font-medium outline-none after:absolute after:inset-0 after:rounded-[10px] focus-visible:after:outline-3 focus-visible:after:outline-ring",
              isResting && "text-secondary",
            )}
            onClick={() => actions.open(job)}
          >
            {job.name || t("unnamed")}
          </button>
          <span id={`${id}-next`} className={cn("shrink-0 text-small text-secondary tabular-nums", MAKES_ROOM)}>
            <TaskNext job={job} timezone={timezone} now={now} />
          </span>
        </div>
        <div className="flex h-5 items-center gap-4 text-footnote text-tertiary">
          <span id={`${id}-rule`} className="min-w-0 flex-1 truncate">
            {scheduleToHuman(job, timezone)} · {agentName}
          </span>
          <span id={`${id}-trouble`} className={MAKES_ROOM}>
            <TaskTrouble job={job} timezone={timezone} now={now} />
          </span>
        </div>
        <Dropdown items={menu} onSelect={() => {}} placement="bottomRight" className="absolute top-3.5 right-2">
          <Button
            variant="ghost"
            size="toolbar-icon"
            aria-label={t("actions.more", { name: `\u2068${job.name || t("unnamed")}\u2069` })}
            className="shown-near group-hover/row:opacity-100 group-has-[:focus-visible]/row:opacity-100 aria-expanded:opacity-100"
          >
            <Ellipsis className="size-4" />
          </Button>
        </Dropdown>
      </div>
    </ContextMenu>
  );
});
