import { type ReactElement, useEffect } from "react";
import { Virtualizer } from "virtua";
import type { TFunction } from "i18next";
import { FileType } from "#shared/device-files.ts";
import type { TaskCenterSubtask } from "#shared/transfer/task-center.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { useTranslation } from "#src/i18n/transfer.ts";
import { type CenterTask, hasEnded } from "#src/stores/task-center/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { dirnameTaskPath, joinDevicePath } from "#src/utils/device-files/paths.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { percentText } from "#src/utils/percent-text.ts";
import { failureReason } from "./task-texts.ts";
import { useDevicePlace } from "./use-device-place.ts";
import { revealFile } from "./use-task-actions.ts";
import { useTaskFiles } from "./use-task-files.ts";

type T = TFunction<"transfer">;

const ROW = 37;

/** Scrolls by itself, so that what is said of the whole task stays in view where there is room for both. */
export function TaskFiles({ task }: { task: CenterTask }) {
  const { t } = useTranslation("transfer");
  const { fileAt, watch } = useTaskFiles(task);
  if (task.childrenTotal === 0) return null;
  return (
    <div
      role="group"
      aria-label={t("files", { count: task.childrenTotal })}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by key
      tabIndex={0}
      className="min-h-48 flex-1 scroll-body pb-6 -outline-offset-3"
    >
      <Virtualizer as="ul" item="li" itemSize={ROW} data={{ length: task.childrenTotal }}>
        {(_, at) => <FileRow key={at} at={at} file={fileAt(at)} task={task} watch={watch} />}
      </Virtualizer>
    </div>
  );
}

type FileRowProps = {
  at: number;
  file: TaskCenterSubtask | undefined;
  task: CenterTask;
  watch: (at: number) => () => void;
};

/** The way to where a file lies now, if it has arrived and this window can lead there. */
function useWayTo(task: CenterTask): (file: TaskCenterSubtask) => (() => void) | undefined {
  const goTo = useDevicePlace(task);
  const { type, targetPath } = task;
  return ({ status, path, localPath }) => {
    if (status !== "completed") return undefined;
    if (type === "download")
      return localPath && desktop()?.files?.showItemInFolder ? () => void revealFile(localPath) : undefined;
    const place = joinDevicePath(targetPath, path);
    return type === "upload" ? () => void goTo(dirnameTaskPath(place), place) : undefined;
  };
}

function missingText({ status, isFolder, errorCode }: TaskCenterSubtask, { type }: CenterTask, t: T): string {
  if (isFolder) return t("reason.FOLDER");
  if (status === "failed") return failureReason(errorCode, type, t);
  return t(type === "download" ? "notSaved" : "notSent");
}

function FileRow({ at, file, task, watch }: FileRowProps): ReactElement {
  const { t } = useTranslation("transfer");
  const wayTo = useWayTo(task);
  useEffect(() => watch(at), [at, watch]);
  if (!file) return <Skeleton className="my-2.5 h-4 w-2/3" />;
  const { name, status, size = 0, progress, skipped, isFolder } = file;
  const isMissing = status === "failed" || (hasEnded(task) && status !== "completed");
  const said = isMissing
    ? missingText(file, task, t)
    : skipped
      ? t("status.skipped")
      : status === "running" && percentText(progress);
  const show = wayTo(file);
  return (
    <div className="flex h-9.25 items-center gap-2.5 border-b border-line text-small">
      <FileTypeIcon name={name} {...(isFolder && { fileType: FileType.Dir })} />
      <span dir="auto" title={name} className="min-w-0 flex-1 truncate">
        {show ? (
          <button type="button" className="max-w-full cursor-pointer truncate hover:underline" onClick={show}>
            {name}
          </button>
        ) : (
          name
        )}
      </span>
      {said && (
        <span
          title={said}
          className={cn("max-w-1/2 truncate text-footnote tabular-nums", isMissing ? "text-error" : "text-secondary")}
        >
          {said}
        </span>
      )}
      <span className="w-16 shrink-0 text-right text-footnote text-secondary tabular-nums">{formatBytes(size)}</span>
    </div>
  );
}
