import { create } from "zustand";

/** An agent of the connected device. */
export type Agent = { id: string; name: string; avatar?: string; isMain?: boolean };

export type WorkspaceState = {
  agents: readonly Agent[];
  currentAgentId: string | null;
  loadingAgents: boolean;
  railExpanded: boolean;
  switchAgent: (agentId: string) => void;
  fetchAgents: () => Promise<void>;
  setRailExpanded: (expanded: boolean) => void;
};

/** The device's agents can't be asked for yet. */
export const useWorkspaceStore = create<WorkspaceState>((set) => ({
  agents: [],
  currentAgentId: null,
  loadingAgents: false,
  railExpanded: true,
  switchAgent: (currentAgentId) => set({ currentAgentId }),
  fetchAgents: () => Promise.resolve(),
  setRailExpanded: (railExpanded) => set({ railExpanded }),
}));

/** The agent that a new chat belongs to. */
export const resolveLandingAgent = (agents: readonly Agent[]): Agent | undefined =>
  agents.find(({ isMain }) => isMain) ?? agents[0];
