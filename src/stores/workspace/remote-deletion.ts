import { writeAgentSnapshot } from "./agent-snapshot.ts";
import { noteDeletedAgent } from "./list-corrections.ts";
import { selectShownDevice, useWorkspaceStore } from "./index.ts";

/** An agent was deleted on another client: it disappears at once, and another one takes its place on the screen. */
export function markAgentDeletedByRemote(agentId: string): { wasCurrent: boolean; replacementAgentId?: string } {
  const { agents, currentAgentId } = useWorkspaceStore.getState();
  noteDeletedAgent(agentId);
  const remaining = agents.filter(({ id }) => id !== agentId);
  const wasCurrent = agentId !== "" && currentAgentId === agentId;
  const replacementAgentId = (remaining.find(({ isMain }) => isMain) ?? remaining[0])?.id;
  // One that works for an app alone stands in no list.
  if (remaining.length < agents.length || wasCurrent) {
    const current = wasCurrent ? (replacementAgentId ?? null) : currentAgentId;
    writeAgentSnapshot(selectShownDevice(useWorkspaceStore.getState()), remaining, current);
    useWorkspaceStore.setState({ agents: remaining, currentAgentId: current });
  }
  return { wasCurrent, ...(replacementAgentId !== undefined && { replacementAgentId }) };
}
