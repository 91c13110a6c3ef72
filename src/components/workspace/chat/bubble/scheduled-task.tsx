import { useMemo } from "react";
import { bodyText } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { cronSummaries } from "#src/utils/chat-text/cron-fences.ts";
import { CronSummaryCard } from "../cards/cron-summary-card.tsx";
import { useMessageContext } from "./surroundings.ts";

/** The scheduled tasks that a reply speaks of. Those that the reply begins with head what the task has brought. */
export function ScheduledTasks({ message, place }: { message: Message; place: "above" | "below" }) {
  const { openTask } = useMessageContext();
  const text = isTerminal(message) ? bodyText(message) : "";
  const { summaries, isHead } = useMemo(() => cronSummaries(text), [text]);
  if ((isHead ? "above" : "below") !== place) return null;
  return summaries.map((summary) => {
    const { jobId, name } = summary;
    return (
      <CronSummaryCard
        key={jobId ?? name}
        data={summary}
        onOpen={jobId && openTask ? () => openTask(jobId) : undefined}
      />
    );
  });
}
