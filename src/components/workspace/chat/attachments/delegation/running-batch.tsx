import { ChevronDown, Square, Workflow } from "lucide-react";
import { useId, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { isDelegationTaskTerminal } from "#src/utils/chat/converters/delegation.ts";
import type { DelegationState, DelegationTask } from "#src/stores/chat/delegation-state.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { ComposerStatusBanner } from "../../turn-panels/composer-status-banner.tsx";
import { cancelBatch } from "./cancel-batch.ts";
import { StatusIcon, StatusWord } from "./task-icons.tsx";
import { taskLabel } from "./task-label.ts";

type RunningBatchProps = { agentId: string; batch: DelegationState; onWatch: (task: DelegationTask) => void };

/** How far each task is, the way to its work, and the way to stop them all. */
export function RunningBatch({ agentId, batch, onWatch }: RunningBatchProps) {
  const { t } = useTranslation(["common", "chat"]);
  const [isFolded, setFolded] = useState(false);
  const list = useId();
  const { isStopping, stopAll } = useStopAll(agentId, batch);
  const tasks = [...batch.tasks.values()].toSorted((one, other) => one.taskIndex - other.taskIndex);
  const done = tasks.filter(({ status }) => isDelegationTaskTerminal(status)).length;
  return (
    <ComposerStatusBanner testId="delegation-banner" className="text-footnote text-secondary">
      <div className="flex items-center gap-2 pl-0.75">
        <button
          type="button"
          aria-expanded={!isFolded}
          aria-controls={isFolded ? undefined : list}
          className="flex min-w-0 flex-1 cursor-pointer items-center gap-2 text-left"
          onClick={() => setFolded(!isFolded)}
        >
          <Workflow className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
          <span className="min-w-0 flex-1 truncate">
            {isStopping ? t("chat:delegation.stopping") : t("chat:delegation.atWork", { count: tasks.length - done })}
          </span>
          <span className="shrink-0 text-tertiary tabular-nums">
            {t("chat:todoList.progress", { completed: done, total: batch.taskCount })}
          </span>
          <ChevronDown
            className={cn("size-3.5 shrink-0 text-rest transition-transform", isFolded && "rotate-180")}
            strokeWidth={1.75}
            aria-hidden
          />
        </button>
        <IconTooltipButton
          label={t("chat:delegation.stopAll")}
          className="grid size-6 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill-hover hover:text-primary disabled:opacity-50"
          disabled={isStopping}
          onClick={() => void stopAll()}
        >
          <Square className="size-3 fill-current" strokeWidth={1.75} aria-hidden />
        </IconTooltipButton>
      </div>
      {!isFolded && (
        <ul id={list} className="mt-1 max-h-42 overflow-y-auto">
          {tasks.map((task) => (
            <li key={task.taskIndex}>
              <button
                type="button"
                className="relative flex h-7 w-full cursor-pointer items-center gap-2 rounded-chip px-0.75 text-left hover:bg-fill-hover hover:text-primary"
                onClick={() => onWatch(task)}
              >
                <StatusIcon task={task} />
                <span className="min-w-0 truncate">{taskLabel(task, t)}</span>
                <StatusWord status={task.status} />
                {task.preview && <span className="min-w-0 flex-1 truncate text-tertiary">{task.preview}</span>}
              </button>
            </li>
          ))}
        </ul>
      )}
    </ComposerStatusBanner>
  );
}

function useStopAll(agentId: string, batch: DelegationState) {
  const { t } = useTranslation("chat");
  const client = useStandingLocalServerClient();
  const confirm = useConfirm();
  const [isStopping, setStopping] = useState(false);
  const stopAll = async () => {
    const isSure = await confirm({
      title: t("delegation.stopQuestion"),
      description: t("delegation.stopNote"),
      confirmLabel: t("delegation.stop"),
      cancelLabel: t("delegation.keep"),
    });
    if (!isSure || !client) return;
    setStopping(true);
    await cancelBatch({ client, agentId, sessionId: batch.sessionId, projection: batch });
    setStopping(false);
  };
  return { isStopping, stopAll };
}
