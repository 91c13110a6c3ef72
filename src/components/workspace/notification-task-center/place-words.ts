import { NasSpaceType } from "#shared/device-files.ts";
import type { Agent } from "#src/stores/workspace/agent.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { AGENT_ROOTS } from "#src/utils/device-files/labels.ts";
import { rootLabels } from "#src/utils/device-files/root-labels.ts";

/** By these a path of the device reads as in the library, with the names of agents in place of their ids. */
export const placeWords = (agents: readonly Pick<Agent, "id" | "name">[]) => {
  const spaces = agents.map(({ id, name }) => ({
    type: NasSpaceType.Agent,
    path: `${AGENT_ROOTS[0]}/${id}`,
    agent_id: id,
    name,
  }));
  return [spaces, rootLabels()] as const;
};
export type PlaceWords = ReturnType<typeof placeWords>;

export const usePlaceWords = (): PlaceWords => placeWords(useWorkspaceStore(({ agents }) => agents));
