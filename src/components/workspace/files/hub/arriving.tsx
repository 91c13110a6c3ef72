import { useShallow } from "zustand/react/shallow";
import { snMatches } from "#shared/device-serial.ts";
import { Progress } from "#src/components/ui/progress.tsx";
import { TaskThumb } from "#src/components/workspace/notification-task-center/task-thumb.tsx";
import { taskTitle } from "#src/components/workspace/notification-task-center/task-texts.ts";
import { useTranslation } from "#src/i18n/transfer.ts";
import { type CenterTask, hasEnded, useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { normalizeTaskPath } from "#src/utils/device-files/paths.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { unitText } from "#src/utils/unit-text.ts";

const MOST = 20;

/** "1 min", from the speed of now. */
function timeLeft({ totalBytes, transferredBytes, speedBytesPerSec = 0 }: CenterTask): string | undefined {
  if (speedBytesPerSec <= 0) return undefined;
  const minutes = Math.max(1, Math.round((totalBytes - transferredBytes) / speedBytesPerSec / 60));
  return minutes < 90 ? unitText(minutes, "minute") : unitText(Math.round(minutes / 60), "hour");
}

type Place = { folder: string; deviceSn: string };

const isOnItsWayTo =
  ({ folder, deviceSn }: Place) =>
  (task: CenterTask): boolean =>
    task.type === "upload" &&
    !hasEnded(task) &&
    snMatches(task.deviceSn, deviceSn) &&
    normalizeTaskPath(task.targetPath) === normalizeTaskPath(folder);

/** Whether anything is: then the folder isn't as empty as its list. */
export const useIsArriving = (folder: string | undefined, deviceSn: string): boolean =>
  useTaskCenterStore(({ tasks }) => folder !== undefined && tasks.some(isOnItsWayTo({ folder, deviceSn })));

/** What is on its way into the folder in view. It can't be used yet, so it stands apart from the entries. */
export function ArrivingFiles(place: Place) {
  const { t } = useTranslation("transfer");
  const tasks = useTaskCenterStore(useShallow((state) => state.tasks.filter(isOnItsWayTo(place))));
  return tasks.slice(0, MOST).map((task) => {
    const left = timeLeft(task);
    const name = taskTitle(task, t);
    return (
      <div
        key={task.id}
        role="row"
        data-photo-selection-ignore=""
        className="@container flex h-10 items-center gap-3 px-3 text-small text-secondary"
      >
        <span role="gridcell" className="flex min-w-0 flex-1 items-center gap-2.5">
          <TaskThumb task={task} isSmall />
          <span dir="auto" className="truncate">
            {name}
          </span>
        </span>
        <span role="gridcell" className="w-20 shrink-0 text-right text-footnote text-tertiary tabular-nums">
          {task.totalBytes > 0 && formatBytes(task.totalBytes)}
        </span>
        <span role="gridcell" className="w-24 shrink-0">
          <Progress value={task.progress / 100} ariaLabel={t("progress", { name })} className="w-full" />
        </span>
        <span role="gridcell" className="w-28 shrink-0 truncate text-right text-footnote text-tertiary tabular-nums">
          {task.status === "running"
            ? left && t("left", { time: left })
            : t(`status.${task.status}`, { percent: task.progress })}
        </span>
      </div>
    );
  });
}
