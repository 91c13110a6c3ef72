import { useWorkspaceStore } from "./index.ts";

/** An agent was deleted on another client: it disappears at once, and another one takes its place on the screen. */
export function markAgentDeletedByRemote(agentId: string): { wasCurrent: boolean; replacementAgentId?: string } {
  const { agents, currentAgentId } = useWorkspaceStore.getState();
  const remaining = agents.filter(({ id }) => id !== agentId);
  const wasCurrent = agentId !== "" && currentAgentId === agentId;
  const replacementAgentId = (remaining.find(({ isMain }) => isMain) ?? remaining[0])?.id;
  if (remaining.length < agents.length)
    useWorkspaceStore.setState({
      agents: remaining,
      ...(wasCurrent && { currentAgentId: replacementAgentId ?? null }),
    });
  return { wasCurrent, ...(replacementAgentId !== undefined && { replacementAgentId }) };
}
