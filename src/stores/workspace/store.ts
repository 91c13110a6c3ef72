import { create } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { signOutSteps } from "#src/utils/session/index.ts";
import { AgentList, type AgentsState, noAgents, selectShownDevice } from "./agents.ts";
import { agentModels, type ModelsState } from "./models/index.ts";
import { noCloudModels, noModels } from "./models/state.ts";
import { panels, type PanelsState } from "./panels.ts";

export type WorkspaceState = AgentsState &
  ModelsState &
  PanelsState & {
    /** Turns to the agents of a device: as they were last seen, until it answers. */
    showDevice: (deviceSn: string) => void;
    /** Forgets everything that belongs to the account and the device. */
    scrub: () => void;
  };

export const useWorkspaceStore = create<WorkspaceState>((set, get, store) => {
  const list = new AgentList(store);
  const models = agentModels(store);
  return {
    ...noAgents,
    fetchAgents: () => list.fetch(),
    switchAgent: (agentId) => list.switchTo(agentId),
    renameAgent: (agentId, newName) => list.rename(agentId, newName),
    ...noModels,
    ...noCloudModels,
    ...models.actions,
    ...panels(set),
    showDevice: (deviceSn) => {
      const shown = selectShownDevice(get());
      if (snMatches(shown, deviceSn)) return;
      // Agents of two devices can go by the same ids: one that was deleted there isn't gone here.
      if (shown === undefined) list.forget();
      else get().scrub();
      list.showLastSeen(deviceSn);
      models.resume();
    },
    scrub: () => {
      list.forget();
      models.forget();
      set({ ...noAgents, ...noModels });
    },
  };
});
signOutSteps.fill("scrubWorkspace", () => useWorkspaceStore.getState().scrub());
