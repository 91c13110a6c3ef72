import { ChevronLeft } from "lucide-react";
import { Trans } from "react-i18next";
import { hereOf, isPartly, type TransferAccount } from "#shared/transfer/account.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/transfer.ts";
import { type CenterTask, hasEnded, taskAverageSpeedBytesPerSec } from "#src/stores/task-center/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { taskPrimaryPathTarget } from "#src/utils/device-files/path-targets.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { TaskFiles } from "./task-files.tsx";
import { usePlaceWords } from "./place-words.ts";
import { actionsFor } from "./task-row.tsx";
import { endReason, isFailure, retryText, taskLine, taskTitle } from "./task-texts.ts";
import { pressTaskAction, revealDownload, tellTransferFailure } from "./use-task-actions.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { useDevicePlace } from "./use-device-place.ts";

type TaskDetailProps = { task: CenterTask; now: number | undefined; onBack?: (() => void) | undefined };

/** One task with its files, and what can be done with it. */
export function TaskDetail({ task, now, onBack }: TaskDetailProps) {
  const { t } = useTranslation("transfer");
  const words = usePlaceWords();
  const [first, ...others] = actionsFor(task);
  const average = hasEnded(task) ? taskAverageSpeedBytesPerSec(task) : undefined;
  const speed = average === undefined ? task.speedBytesPerSec : average;
  const reveal = desktop()?.files?.showItemInFolder;
  const place = task.localPath;
  const { links = 0, linkNames = [] } = task.account ?? {};
  const partly = hasEnded(task) && isPartly(task.account) && !task.account.isOpen && task.account;
  return (
    <section aria-label={taskTitle(task, t)} className="flex min-h-0 min-w-0 flex-1 flex-col overflow-y-auto">
      <div className="shrink-0 px-6 pt-5">
        {onBack && (
          <Button variant="ghost" size="sm" className="mb-2 -ml-3" onClick={onBack}>
            <ChevronLeft aria-hidden />
            {t("act.back")}
          </Button>
        )}
        <h3 dir="auto" className="text-title font-semibold wrap-anywhere">
          {taskTitle(task, t)}
        </h3>
        {partly ? (
          <Partly task={task} account={partly} />
        ) : (
          <p className={cn("mt-1 text-small text-secondary tabular-nums", isFailure(task) && "text-error")}>
            {taskLine(task, t, words, now)}
          </p>
        )}
        <p className="mt-4 flex flex-wrap gap-2 empty:hidden">
          {first && (
            <Button
              variant={first === "retry" || first === "resume" ? "default" : "outline"}
              onClick={(event) => void pressTaskAction(event, task, first)}
            >
              {first === "retry" ? retryText(task, t) : t(`act.${first}`)}
            </Button>
          )}
          {others.map((action) => (
            <Button key={action} variant="outline" onClick={(event) => void pressTaskAction(event, task, action)}>
              {t(`act.${action}`)}
            </Button>
          ))}
          {place && reveal && task.status === "completed" && (
            <Button variant="outline" onClick={() => void revealDownload(task).catch(tellTransferFailure)}>
              {t("act.reveal")}
            </Button>
          )}
        </p>
        <dl className="my-5 grid grid-cols-[auto_1fr] gap-x-12 gap-y-1.5 text-footnote [&>dt]:text-secondary">
          <dt>{t("detail.size")}</dt>
          <dd className="tabular-nums">{formatBytes(task.totalBytes)}</dd>
          {speed !== undefined && (
            <>
              <dt>{t("detail.speed")}</dt>
              <dd className="tabular-nums">
                {t(average === undefined ? "detail.current" : "detail.average", {
                  speed: formatBytes(Math.round(speed)),
                })}
              </dd>
            </>
          )}
          {task.createdAt > 0 && (
            <>
              <dt>{t("detail.began")}</dt>
              <dd className="tabular-nums">{momentText(task.createdAt)}</dd>
            </>
          )}
          {(!partly || task.type === "download") && (
            <>
              <dt>{t(task.type === "download" ? "detail.from" : "detail.to")}</dt>
              <dd>
                <DevicePlace task={task} className="text-footnote" />
              </dd>
            </>
          )}
          {place && !partly && (
            <>
              <dt>{t("detail.to")}</dt>
              <dd dir="auto" className="wrap-anywhere">
                {place}
              </dd>
            </>
          )}
          {links > 0 && (
            <>
              <dt>{t("detail.links")}</dt>
              <dd dir="auto" className="wrap-anywhere">
                {withCommas(
                  [...linkNames, ...(links > linkNames.length ? [t("more", { count: links - linkNames.length })] : [])],
                  "names",
                )}
              </dd>
            </>
          )}
        </dl>
      </div>
      <TaskFiles key={task.id} task={task} />
    </section>
  );
}

/** How many are where they belong, and what kept the others from it. */
function Partly({ task, account }: { task: CenterTask; account: TransferAccount }) {
  const { t } = useTranslation("transfer");
  const reason = endReason(task, t);
  return (
    <>
      <p className="mt-1 text-small text-secondary tabular-nums">
        <Trans
          ns="transfer"
          i18nKey="detail.here"
          values={{ here: hereOf(account), total: account.wanted }}
          components={{
            place: task.type === "download" ? <span dir="auto">{task.localPath}</span> : <DevicePlace task={task} />,
          }}
        />
      </p>
      {reason && <p className={cn("mt-1 text-small text-secondary", isFailure(task) && "text-error")}>{reason}</p>}
    </>
  );
}

/** Leads to the files of the device. */
function DevicePlace({ task, className }: Pick<TaskDetailProps, "task"> & { className?: string }) {
  const goTo = useDevicePlace(task);
  const target = taskPrimaryPathTarget(task, ...usePlaceWords());
  if (!target) return null;
  const { displayPath, rawPath } = target;
  return (
    <Button
      variant="link"
      size="auto"
      className={cn("wrap-anywhere whitespace-normal", className)}
      onClick={() => void goTo(target.directoryPath, target.selectPath)}
    >
      {/* As the library names it, and the search: a path is only shown where there are no words for it. */}
      {displayPath === rawPath ? rawPath : displayPath.slice(1).replaceAll("/", " / ")}
    </Button>
  );
}
