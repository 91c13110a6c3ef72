import { FileText } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Modal } from "#src/components/ui/modal.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { isDelegationTaskTerminal } from "#src/utils/chat/converters/delegation.ts";
import { formatDuration } from "#src/utils/chat/timeline/views/duration.ts";
import type { Transcript } from "#src/utils/chat-text/transcript.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { BreathingDot } from "../../timeline/subagent-row.tsx";
import { AgentTaskSteps } from "./agent-task-steps.tsx";
import { outcomeOf } from "./outcomes.ts";
import { RowIcon } from "./task-icons.tsx";
import { transcriptRows } from "./transcript-rows.ts";
import { type TaskPlace, useTaskTranscript } from "./use-task-transcript.ts";

export type DelegationViewerProps = {
  /** The task to be shown; without one the viewer closes. */
  task: (TaskPlace & { title: string }) | undefined;
  onClose: () => void;
};

/** What has opened the viewer may be gone when it closes; then the user writes on. */
const composer = () => document.querySelector("[data-chat-composer]");

/** The work of one sub-agent, while it goes on and afterwards. */
export function DelegationViewer({ task, onClose }: DelegationViewerProps) {
  return (
    <Modal
      open={task !== undefined}
      onClose={onClose}
      title={task?.title}
      returnFocus={composer}
      width="max-w-180"
      bodyClassName="flex flex-col overflow-hidden px-0 pb-0"
    >
      {task && <TaskTranscript key={`${task.turnId} ${task.taskIndex}`} {...task} />}
    </Modal>
  );
}

function TaskTranscript(place: TaskPlace) {
  const { t } = useTranslation("chat");
  const { transcript, state } = useTaskTranscript(place);
  const rows = useMemo(() => transcriptRows(transcript), [transcript]);
  if (state === "loading") return <LogSkeleton />;
  if (state === "missing") return <Note>{t("delegation.missing")}</Note>;
  const status = transcript.status ?? place.taskStatus;
  const isRunning = state !== "read" && !isDelegationTaskTerminal(status);
  return (
    <LogFrame isLive={isRunning}>
      <header className="grid shrink-0 gap-3 border-b border-line px-6 pb-4">
        <TaskState transcript={transcript} status={status} isRunning={isRunning} />
        {transcript.summary && (
          <p className="max-h-30 max-w-155 overflow-y-auto text-body wrap-anywhere whitespace-pre-wrap text-primary">
            {transcript.summary}
          </p>
        )}
        <WrittenFiles names={transcript.writtenFiles} />
      </header>
      {state === "away" && <Note>{t("delegation.away")}</Note>}
      {rows.length > 0 ? (
        <AgentTaskSteps rows={rows} isGrowing={isRunning} label={t("delegation.log")} />
      ) : (
        state !== "away" && <Note>{t(isRunning ? "delegation.nothingYet" : "delegation.nothing")}</Note>
      )}
    </LogFrame>
  );
}

/** A log that grows has its room from the beginning, so that the window stays where it is. */
function LogFrame({ isLive, children }: { isLive: boolean; children: ReactNode }) {
  const [hasGrown] = useState(isLive);
  return <div className={cn("flex min-h-0 flex-col", hasGrown && "h-[min(40rem,70vh)]")}>{children}</div>;
}

type TaskStateProps = { transcript: Transcript; status: string | undefined; isRunning: boolean };

function TaskState({ transcript: { stepCount, durationSeconds }, status, isRunning }: TaskStateProps) {
  const { t } = useTranslation("chat");
  const facts = [
    isRunning ? t("delegation.running") : t(`delegation.ended.${outcomeOf(status)}`),
    durationSeconds !== undefined && formatDuration(durationSeconds * 1000),
    stepCount > 0 && t("delegation.steps", { count: stepCount }),
  ].filter(Boolean);
  return (
    <p className="flex items-center gap-2.5 text-footnote text-secondary tabular-nums">
      <span className="grid size-4 shrink-0 place-items-center">
        {isRunning ? <BreathingDot /> : <RowIcon status={status} />}
      </span>
      {facts.join(" · ")}
    </p>
  );
}

function WrittenFiles({ names }: { names: readonly string[] }) {
  if (names.length === 0) return null;
  const all = withCommas(names, "names");
  return (
    <p className="flex items-center gap-2.5 text-footnote text-secondary">
      <FileText aria-hidden strokeWidth={1.75} className="size-4 shrink-0 text-rest" />
      <span className="truncate" title={all}>
        {all}
      </span>
    </p>
  );
}

const Note = ({ children }: { children: ReactNode }) => (
  <p role="status" className="px-6 py-4 text-small text-secondary">
    {children}
  </p>
);

const LogSkeleton = () => (
  <div aria-hidden className="grid gap-3 px-6 py-2">
    {["w-40", "w-full", "w-3/5", "w-4/5", "w-2/5"].map((width) => (
      <Skeleton key={width} className={`h-4 ${width}`} />
    ))}
  </div>
);
