import type { StoreApi } from "zustand";
import { deviceFailureText } from "#src/services/local-server/index.ts";
import { sameData } from "#src/utils/chat/timeline/changes.ts";
import { type ConnectionResult, makeConnectionGuard, useConnectionStore } from "../connection/index.ts";
import { type Agent, currentAmong, isOnboardingSystemAgent, toAgentFromLocal } from "./agent.ts";
import { readAgentSnapshot, writeAgentSnapshot } from "./agent-snapshot.ts";
import { corrected, forgetCorrections } from "./list-corrections.ts";

export type AgentsState = {
  /** The agents of the device, in its order. Until it has answered, those that were last seen there. */
  agents: readonly Agent[];
  currentAgentId: string | null;
  loadingAgents: boolean;
  /** The device that has answered with its agents. */
  agentsLoadedDeviceSn: string | null;
  /** For the user, why the device's agents couldn't be had when it was last asked; empty when there is nothing to tell. */
  agentsFailure: string;

  /** Never fails. False when the device's agents couldn't be had, or aren't wanted any more. */
  fetchAgents: () => Promise<boolean>;
  switchAgent: (agentId: string) => void;
  /** Shows the new name at once. Never fails; a name that the device refuses goes back, and the answer is false. */
  renameAgent: (agentId: string, newName: string) => Promise<boolean>;
};

export const noAgents = {
  agents: [],
  currentAgentId: null,
  loadingAgents: false,
  agentsLoadedDeviceSn: null,
  agentsFailure: "",
} satisfies Partial<AgentsState>;

export const selectCurrentAgent = ({ agents, currentAgentId }: AgentsState): Agent | undefined =>
  agents.find(({ id }) => id === currentAgentId);

/** The device whose agents are shown. */
export const selectShownDevice = ({ agents, agentsLoadedDeviceSn }: AgentsState): string | undefined =>
  agentsLoadedDeviceSn ?? agents[0]?.deviceSn;

export class AgentList {
  readonly #store: StoreApi<AgentsState>;
  #newest: Promise<boolean> | undefined;

  constructor(store: StoreApi<AgentsState>) {
    this.#store = store;
  }

  showLastSeen(deviceSn: string): void {
    const seen = readAgentSnapshot(deviceSn);
    const shown = seen && { agents: seen.agents, currentAgentId: seen.currentAgentId };
    this.#store.setState({ ...shown, agentsFailure: "" });
  }

  fetch(): Promise<boolean> {
    const connection = useConnectionStore.getState().result;
    if (!connection) return Promise.resolve(false);
    this.#store.setState({ loadingAgents: true });
    const load: Promise<boolean> = this.#load(connection, () => this.#newest === load);
    this.#newest = load;
    return load;
  }

  async #load({ client, deviceSn }: ConnectionResult, isNewest: () => boolean): Promise<boolean> {
    const isOver = makeConnectionGuard(deviceSn);
    let agentsFailure = "";
    const rows = await client.getAgents().catch((error: unknown) => {
      if (isOver()) return;
      console.warn("[workspace] fetch agents failed:", error);
      agentsFailure = deviceFailureText(error) ?? "";
    });
    // Whoever asked earlier is served by the later answer.
    if (!isNewest()) return this.#newest ?? false;
    this.#store.setState({ loadingAgents: false, agentsFailure });
    if (!rows || isOver()) return false;
    const { agents: before, currentAgentId: wished } = this.#store.getState();
    const told = corrected(rows)
      .filter((row) => !isOnboardingSystemAgent(row))
      .map((row) => toAgentFromLocal(row, client, deviceSn));
    // Mostly they are as they were last seen, and nothing has to be drawn anew.
    const agents = sameData(before, told) ? before : told;
    // An app's own agent stands in no list. Its page has chosen it, and gives it up.
    const isHidden = wished !== null && before.length > 0 && !before.some(({ id }) => id === wished);
    const currentAgentId = isHidden ? wished : currentAmong(agents, wished);
    this.#store.setState({ agents, currentAgentId, agentsLoadedDeviceSn: deviceSn });
    this.#remember();
    return true;
  }

  switchTo(currentAgentId: string): void {
    if (this.#store.getState().currentAgentId === currentAgentId) return;
    this.#store.setState({ currentAgentId });
    this.#remember();
  }

  async rename(agentId: string, name: string): Promise<boolean> {
    const agents = this.#store.getState().agents.map((agent) => (agent.id === agentId ? { ...agent, name } : agent));
    this.#store.setState({ agents });
    const client = useConnectionStore.getState().result?.client;
    if (!client) return false;
    this.#remember();
    const isDone = await client.updateAgent(agentId, { name }).then(
      () => true,
      (error: unknown) => {
        console.warn("[workspace] renameAgent failed:", error);
        return false;
      },
    );
    // An answer that was under way may have brought the old name back; after a failure the old one is the true one.
    const isKnown = await this.fetch();
    return (
      isDone || (isKnown && this.#store.getState().agents.some((agent) => agent.id === agentId && agent.name === name))
    );
  }

  /** Drops the answer that is under way. */
  forget(): void {
    forgetCorrections();
    this.#newest = undefined;
    this.#store.setState({ loadingAgents: false });
  }

  #remember(): void {
    const state = this.#store.getState();
    writeAgentSnapshot(selectShownDevice(state), state.agents, state.currentAgentId);
  }
}
