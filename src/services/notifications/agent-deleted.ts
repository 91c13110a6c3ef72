import { Listeners } from "#shared/listeners.ts";

type AgentRemotelyDeleted = {
  agentId: string;
  replacementAgentId: string | undefined;
  /** For whoever was with it, and now sees another one. */
  notice: string | undefined;
};
const deletions = new Listeners<[deleted: AgentRemotelyDeleted]>();

/** An agent was deleted on another client. Screens that show it turn to its replacement. */
export const notifyAgentRemotelyDeleted = (deleted: AgentRemotelyDeleted): void => deletions.tell(deleted);
export const subscribeAgentRemotelyDeleted = (handler: (deleted: AgentRemotelyDeleted) => void): (() => void) =>
  deletions.add(handler);
