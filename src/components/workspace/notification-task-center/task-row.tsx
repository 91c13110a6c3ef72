import { CircleAlert, Clock, Pause, Play, RotateCw, X } from "lucide-react";
import { memo, type ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { uiLocale, useTranslation } from "#src/i18n/transfer.ts";
import { canPauseTask, type CenterTask, hasEnded } from "#src/stores/task-center/index.ts";
import { PAGE_RELOADED } from "#src/stores/task-center/page-uploads.ts";
import { dateText } from "#src/utils/formats.ts";
import { shortDayText } from "#src/utils/moment-text.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";
import { usePlaceWords } from "./place-words.ts";
import { isFailure, retryText, taskLine, taskTitle } from "./task-texts.ts";
import { TaskThumb } from "./task-thumb.tsx";
import { pressTaskAction, type TaskAction } from "./use-task-actions.ts";

const sign = "size-4 shrink-0";

/** As short as a column allows: "20:47", "Yesterday", "29 Dec". */
function timeText(time: number, today: number): string {
  if (time >= today) return dateText(time, { timeStyle: "short" });
  if (time >= startOfDay(today, -1)) {
    const words = new Intl.RelativeTimeFormat(uiLocale(), { numeric: "auto" }).format(-1, "day");
    return words.charAt(0).toLocaleUpperCase(uiLocale()) + words.slice(1);
  }
  return shortDayText(time, today);
}

/** What the user can do with the task as it stands, the likeliest first. */
export function actionsFor(task: CenterTask): TaskAction[] {
  if (task.albumAttaching) return [];
  if (hasEnded(task)) return isFailure(task) && task.errorCode !== PAGE_RELOADED ? ["retry", "remove"] : ["remove"];
  if (canPauseTask(task)) return ["pause", "cancel"];
  return task.status === "paused" ? ["resume", "cancel"] : ["cancel"];
}

const icons = { pause: Pause, resume: Play, retry: RotateCw, cancel: X, remove: X } as const;

type TaskRowProps = {
  task: CenterTask;
  selected: boolean;
  today: number;
  /** While it counts down. */
  now: number | undefined;
  onSelect: (id: string) => void;
};

export const TaskRow = memo(function TaskRow({ task, selected, today, now, onSelect }: TaskRowProps) {
  const { t } = useTranslation("transfer");
  const words = usePlaceWords();
  return (
    <div role="presentation" className="group/row relative">
      <button
        type="button"
        role="option"
        aria-selected={selected}
        data-task={task.id}
        tabIndex={selected ? 0 : -1}
        className="group/task flex h-15 w-full cursor-pointer items-center gap-3 rounded-card px-3 text-left hover:bg-fill/60 aria-selected:bg-fill"
        onClick={() => onSelect(task.id)}
      >
        <TaskThumb task={task} />
        <span className="min-w-0 flex-1">
          <span dir="auto" className="block truncate text-small font-medium">
            {taskTitle(task, t)}
          </span>
          <span
            className={cn("block truncate text-footnote text-secondary tabular-nums", isFailure(task) && "text-error")}
          >
            {taskLine(task, t, words, now)}
          </span>
        </span>
        <span className="flex shrink-0 items-center text-footnote text-secondary tabular-nums group-focus-within/row:invisible group-hover/row:invisible touch:invisible touch:w-16">
          <End task={task} today={today} label={t("progress", { name: taskTitle(task, t) })} />
        </span>
      </button>
      <span className="absolute inset-y-0 right-2 flex items-center gap-0.5 shown-near group-focus-within/row:opacity-100 group-hover/row:opacity-100">
        {actionsFor(task).map((action) => {
          const Icon = icons[action];
          return (
            <IconTooltipButton
              key={action}
              label={action === "retry" ? retryText(task, t) : t(`act.${action}`)}
              className="grid size-8 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill-active hover:text-primary"
              onClick={(event) => void pressTaskAction(event, task, action)}
            >
              <Icon className={sign} strokeWidth={1.75} aria-hidden />
            </IconTooltipButton>
          );
        })}
      </span>
    </div>
  );
});

function End({ task, today, label }: { task: CenterTask; today: number; label: string }): ReactNode {
  if (task.status === "running") return <Progress value={task.progress / 100} ariaLabel={label} className="w-30" />;
  if (isFailure(task)) return <CircleAlert className={cn(sign, "text-error")} strokeWidth={1.75} aria-hidden />;
  if (task.status === "paused") return <Pause className={cn(sign, "text-rest")} strokeWidth={1.75} aria-hidden />;
  if (task.status === "queued") return <Clock className={cn(sign, "text-rest")} strokeWidth={1.75} aria-hidden />;
  const time = task.completedAt ?? task.createdAt;
  // Not every device says when it began something.
  return time > 0 && <time>{timeText(time, today)}</time>;
}
