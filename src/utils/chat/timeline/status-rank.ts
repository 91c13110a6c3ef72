import type { AppActivity, Message } from "./records.ts";

type StatusRank = 0 | 1 | 2 | 3;

const RANKS: ReadonlyMap<string, StatusRank> = new Map([
  ...["pending", "running", "in_progress", "streaming"].map((word) => [word, 1] as const),
  ...["completed", "done", "success", "resolved"].map((word) => [word, 2] as const),
  ...["failed", "error", "aborted", "cancelled", "expired", "timeout", "interrupted", "truncated"].map(
    (word) => [word, 3] as const,
  ),
]);

/** 1 in progress, 2 completed, 3 ended badly. 0 is a word that takes no part in the order, "thinking" among them. */
export function timelineStatusRank(status: string | undefined): StatusRank {
  return (status !== undefined && RANKS.get(status)) || 0;
}

/** Hosts and tools are compared on the same scale. */
export { timelineStatusRank as activityStatusRank };

function statusOfRow(row: AppActivity): string | undefined {
  if (row.kind === "tool") return row.tool.status;
  return row.kind === "todo" ? undefined : row.status;
}

export const rankOfRow = (row: AppActivity): StatusRank => timelineStatusRank(statusOfRow(row));

/** What history or a diagnostic said counts before the live state. */
export function rankOfHost(host: Pick<Message, "historyStatus" | "agentStatus">): StatusRank {
  return timelineStatusRank(host.historyStatus ?? host.agentStatus);
}

/** The turn of this host has ended. */
export function isTerminal(host: Message): boolean {
  return host.aborted === true || host.agentStatus === "done" || host.agentStatus === "error" || rankOfHost(host) > 1;
}

export function isRunning(host: Message): boolean {
  return !isTerminal(host) && (host.agentStatus === "thinking" || host.agentStatus === "streaming");
}
