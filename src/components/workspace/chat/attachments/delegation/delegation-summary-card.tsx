import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import type { DelegationSummary } from "#src/utils/chat/converters/delegation.ts";
import { formatDuration } from "#src/utils/chat/timeline/views/duration.ts";
import { ChatCard } from "../../../chat-content/card/chat-card.tsx";
import { LazyDelegationViewer } from "./lazy-viewer.tsx";
import { countDelegationOutcomes, delegationOutcomeLabel, outcomeOf } from "./outcomes.ts";
import { RowIcon, StatusWord } from "./task-icons.tsx";
import { taskLabel } from "./task-label.ts";

type DelegationSummaryCardProps = {
  data: DelegationSummary;
  agentId: string;
  sessionId: string;
  turnId: string | undefined;
};

/** The tasks that an agent has handed on in a turn, and how they went. */
export function DelegationSummaryCard({ data, agentId, sessionId, turnId }: DelegationSummaryCardProps) {
  const { t } = useTranslation(["common", "chat"]);
  const [chosen, choose] = useState<number>();
  const { tasks, taskCount, durationSeconds, delegationId } = data;
  const title =
    tasks.length > 0
      ? delegationOutcomeLabel(countDelegationOutcomes(tasks.map(({ status }) => status)), t)
      : t("chat:delegation.allCompleted", { count: taskCount });
  const done = tasks.find(({ status }) => outcomeOf(status) === "completed");
  const shown = tasks.find(({ taskIndex }) => taskIndex === chosen);
  return (
    <ChatCard
      testId="delegation-summary-card"
      icon={<RowIcon status={(done ?? tasks[0])?.status} />}
      title={title}
      headerRight={durationSeconds !== undefined && formatDuration(durationSeconds * 1000)}
      bodyClassName="py-1.5"
    >
      {tasks.length > 0 && (
        <ul>
          {tasks.map((task) => (
            <li key={task.taskIndex}>
              <TaskButton
                status={task.status}
                label={taskLabel(task, t)}
                seconds={task.durationSeconds}
                onClick={() => choose(task.taskIndex)}
              />
            </li>
          ))}
        </ul>
      )}
      <LazyDelegationViewer
        task={
          shown && {
            title: taskLabel(shown, t),
            agentId,
            sessionId,
            turnId,
            taskIndex: shown.taskIndex,
            delegationId,
            taskStatus: shown.status,
          }
        }
        onClose={() => choose(undefined)}
      />
    </ChatCard>
  );
}

type TaskButtonProps = { status: string | undefined; label: string; seconds?: number | undefined; onClick: () => void };

/** A task, and the way to what was done for it. */
const TaskButton = ({ status, label, seconds, onClick }: TaskButtonProps) => (
  <button
    type="button"
    onClick={onClick}
    className="group/task relative flex h-8 w-full cursor-pointer items-center gap-2.5 px-[15px] text-left text-small text-secondary hover:bg-fill-hover hover:text-primary -outline-offset-3"
  >
    <RowIcon status={status} />
    <span className="min-w-0 flex-1 truncate" title={label}>
      {label}
    </span>
    <StatusWord status={status} isOver />
    {seconds !== undefined && (
      <span className="shrink-0 text-caption text-tertiary tabular-nums">{formatDuration(seconds * 1000)}</span>
    )}
    <ChevronRight aria-hidden strokeWidth={1.75} className="size-3.5 shrink-0 text-rest" />
  </button>
);
