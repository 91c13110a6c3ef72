import { useMemo } from "react";
import { bodyText } from "#src/stores/chat/timeline/body.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { isTerminal } from "#src/stores/chat/timeline/status-rank.ts";
import { parseCronFence } from "#src/utils/chat-text/cron-fences.ts";
import { CronSummaryCard } from "../cards/cron-summary-card.tsx";
import { useMessageContext } from "./surroundings.ts";

/** The scheduled task that a reply speaks of. One that the reply begins with heads what the task has brought. */
export function ScheduledTask({ message, place }: { message: Message; place: "above" | "below" }) {
  const { openTask } = useMessageContext();
  const terminal = isTerminal(message);
  // Both are written in one go at the end of a text.
  const read = useMemo(() => (terminal ? parseCronFence(bodyText(message)) : null), [message, terminal]);
  if (!read || (read.preBody === "" ? "above" : "below") !== place) return null;
  const { jobId } = read.summary;
  return <CronSummaryCard data={read.summary} onOpen={jobId && openTask ? () => openTask(jobId) : undefined} />;
}
