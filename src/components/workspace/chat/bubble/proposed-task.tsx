import { useMemo } from "react";
import { bodyText } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { proposedTasks } from "#src/utils/chat-text/cron-proposals.ts";
import { CronTaskCard } from "../cards/cron-task-card.tsx";
import { useMessageContext } from "./surroundings.ts";

/** The scheduled tasks that a reply proposes. Nothing happens with one before the user says so. */
export function ProposedTasks({ message }: { message: Message }) {
  const { agentId, conversationId } = useMessageContext();
  const isWhole = isTerminal(message);
  const text = isWhole ? bodyText(message) : "";
  const { tasks } = useMemo(() => proposedTasks(text), [text]);
  if (!conversationId) return null;
  return tasks.map((task, nth) => (
    <CronTaskCard key={nth} message={message} conversationId={conversationId} agentId={agentId} task={task} nth={nth} />
  ));
}
