import type { TFunction } from "i18next";
import { ArrowDown, ArrowDownUp, ArrowUp, Copy, Ellipsis } from "lucide-react";
import { useEffect } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { IconTooltip, IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { useTranslation } from "#src/i18n/transfer.ts";
import { fileOpStarted } from "#src/services/device-files/file-op-started.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import {
  hasEnded,
  hasUnseenTransferStatusChange,
  selectRecentRailTasks,
  useTaskCenterStore,
} from "#src/stores/task-center/index.ts";
import { signOutNotes } from "#src/utils/session/sign-out-notes.ts";
import { useWaiting } from "#src/utils/waiting.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { RailRow } from "../notices/rail-row.tsx";
import { tellFailedTransfers } from "./failed-transfers.ts";
import { usePlaceWords } from "./place-words.ts";
import { taskLine, taskTitle } from "./task-texts.ts";
import { TaskCenterModal } from "./task-center-modal.tsx";

/** Opens the task center. A dot says that something has ended, or waits for the user, since the last look. */
export function TaskCenterButton() {
  const { t } = useTranslation("transfer");
  const hasNews = useTaskCenterStore(hasUnseenTransferStatusChange);
  const openCenter = useTaskCenterStore((state) => state.openCenter);
  return (
    <IconTooltipButton
      label={t(hasNews ? "openNews" : "open")}
      className="relative grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill-hover hover:text-primary"
      onClick={openCenter}
    >
      <ArrowDownUp className="size-4" strokeWidth={1.75} aria-hidden />
      {hasNews && <span aria-hidden className="absolute top-1.5 right-1.5 size-1.5 rounded-[1.5px] bg-accent" />}
    </IconTooltipButton>
  );
}

/**
 * The task center, which knows what the device does with its own files, too. The system's notices and menus open it whether
 * or not the rail has room for its button.
 */
export function TaskCenter() {
  const { t } = useTranslation("transfer");
  const client = useStandingLocalServerClient();
  const follow = useTaskCenterStore((state) => state.syncBackgroundTasks);
  useEffect(() => follow(client), [client, follow]);
  useEffect(() => fileOpStarted.add((sn) => snMatches(sn, client?.deviceSn) && follow(client)), [client, follow]);
  // Not with each new client: what was under way would be forgotten, and its end never told.
  useEffect(() => () => follow(undefined), [follow]);
  useEffect(() => tellFailedTransfers(t), [t]);
  useEffect(() => signOutNotes.add(() => whatLeavingStops(t)), [t]);
  return <TaskCenterModal />;
}

function whatLeavingStops(t: TFunction<"transfer">): string | undefined {
  const moving = useTaskCenterStore.getState().tasks.find((task) => !hasEnded(task) && task.status !== "paused");
  return moving && t(moving.ofPage ? "signOut.stops" : "signOut.pauses");
}

const directions = { upload: ArrowUp, download: ArrowDown, task: Copy } as const;

/** What is under way, above the account. It goes when everything has ended, and leaves most of its room to what waits for the user. */
export function RailTransfers() {
  const { t } = useTranslation("transfer");
  const words = usePlaceWords();
  const tasks = useTaskCenterStore((state) => state.tasks);
  const backgroundTasks = useTaskCenterStore((state) => state.backgroundTasks);
  const open = useTaskCenterStore((state) => state.openTaskCenterModal);
  const most = useWaiting(({ rows }) => (rows.length > 0 ? 1 : undefined));
  const { tasks: shown, overflowCount, overflowTab } = selectRecentRailTasks(tasks, backgroundTasks, most);
  if (!shown.length) return null;
  return (
    <section aria-label={t("title")} className="shrink-0">
      {shown.map((task) => {
        const Icon = directions[task.type];
        const [title, line] = [taskTitle(task, t), taskLine(task, t, words)];
        return (
          <IconTooltip key={task.id} label={withCommas([title, line])}>
            <RailRow
              icon={<Icon aria-hidden />}
              text={title}
              trailing={
                task.status === "running" ? (
                  <Progress value={task.progress / 100} ariaLabel={t("progress", { name: title })} className="w-20" />
                ) : (
                  <span className="max-w-1/2 truncate text-caption tabular-nums">{line}</span>
                )
              }
              onClick={() => open({ tab: task.type, taskId: task.id })}
            />
          </IconTooltip>
        );
      })}
      {overflowCount > 0 && (
        <RailRow
          icon={<Ellipsis aria-hidden />}
          text={t("more", { count: overflowCount })}
          onClick={() => open({ tab: overflowTab, view: "list" })}
        />
      )}
    </section>
  );
}
