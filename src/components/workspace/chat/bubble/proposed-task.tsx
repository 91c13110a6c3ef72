import { useMemo } from "react";
import { bodyText } from "#src/stores/chat/timeline/body.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { isTerminal } from "#src/stores/chat/timeline/status-rank.ts";
import { parseCronActionPreview } from "#src/utils/chat-text/cron-proposals.ts";
import { CronTaskCard } from "../cards/cron-task-card.tsx";
import { useMessageContext } from "./surroundings.ts";

/** The scheduled task that a reply proposes. Nothing happens with it before the user says so. */
export function ProposedTask({ message }: { message: Message }) {
  const { agentId, conversationId } = useMessageContext();
  const isWhole = isTerminal(message);
  const text = isWhole ? bodyText(message) : "";
  const proposal = useMemo(() => parseCronActionPreview(text), [text]);
  if (!proposal || !conversationId) return null;
  return <CronTaskCard message={message} conversationId={conversationId} agentId={agentId} task={proposal.cronTask} />;
}
