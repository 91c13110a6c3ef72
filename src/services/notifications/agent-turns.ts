import { Listeners } from "#src/utils/listeners.ts";

/** What an agent has done while the user may have looked elsewhere. */
export type AgentTurnNotice = {
  /** One event is told once. */
  eventId: string;
  kind: "agent.task.done" | "agent.cron" | "agent.needs_input";
  outcome: "completed" | "failed" | "unknown";
  agentId: string;
  sessionId: string;
  sourceId: string;
};

/** Says whether the system showed it. Nothing can be shown yet. */
export const notifyDesktopAgentTurn = (_notice: AgentTurnNotice): Promise<boolean | undefined> =>
  Promise.resolve(undefined);

type AgentRemotelyDeleted = { agentId: string; replacementAgentId: string | undefined };
const deletions = new Listeners<[deleted: AgentRemotelyDeleted]>();

/** An agent was deleted on another client. Screens that show it turn to its replacement. */
export const notifyAgentRemotelyDeleted = (deleted: AgentRemotelyDeleted): void => deletions.tell(deleted);
export const subscribeAgentRemotelyDeleted = (handler: (deleted: AgentRemotelyDeleted) => void): (() => void) =>
  deletions.add(handler);
