import { Hourglass } from "lucide-react";
import { useEffect, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { formatDuration } from "#src/utils/chat/timeline/views/duration.ts";
import { runClock } from "#src/utils/clock.ts";
import { ChatCard } from "../../chat-content/card/chat-card.tsx";
import type { AsyncTask } from "./card-data.ts";
import { StepList } from "./step-list.tsx";

const SECOND = 1000;
const STATES = { completed: "done", "in-progress": "current", pending: "open" } as const;

/** A task that goes on for a long time beside the conversation. */
export function AsyncTaskCard({ data }: { data: AsyncTask }) {
  const { t } = useTranslation("chat");
  const { title, status, stages, resultSummary } = data;
  const isRunning = status === "running";
  const elapsed = useElapsed(data.elapsedMs ?? 0, isRunning);
  return (
    <ChatCard
      icon={<Hourglass className="size-4" strokeWidth={1.75} />}
      title={title}
      headerRight={`${t(isRunning ? "asyncTask.ran" : "asyncTask.elapsed")} ${formatDuration(elapsed)}`}
      className={cn(status === "cancelled" && "opacity-60")}
    >
      <StepList
        steps={stages.map(({ label: text, status: stage }, at) => ({
          key: `${at} ${text}`,
          text,
          state: stage === "in-progress" && !isRunning ? "halted" : STATES[stage],
        }))}
      />
      {resultSummary && <p className="mt-2 text-footnote">{resultSummary}</p>}
      {status === "cancelled" && <p className="mt-2 text-footnote text-tertiary">{t("asyncTask.cancelled")}</p>}
    </ChatCard>
  );
}

function useElapsed(start: number, isRunning: boolean): number {
  const [elapsed, setElapsed] = useState(start);
  useEffect(() => {
    if (!isRunning) return undefined;
    let last = Date.now();
    // Hidden pages aren't ticked, nor are sleeping computers.
    return runClock(SECOND, () => {
      const now = Date.now();
      const passed = Math.max(0, now - last);
      last = now;
      setElapsed((ms) => ms + passed);
    });
  }, [isRunning]);
  return elapsed;
}
