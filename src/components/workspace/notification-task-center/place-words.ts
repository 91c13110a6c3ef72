import { NasSpaceType } from "#shared/device-files.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { AGENT_ROOTS } from "#src/utils/device-files/labels.ts";
import { rootLabels } from "#src/utils/device-files/root-labels.ts";

/** By these a path of the device reads as in the library, with the names of agents in place of their ids. */
export const placeWords = () => {
  const spaces = useWorkspaceStore.getState().agents.map(({ id, name }) => ({
    type: NasSpaceType.Agent,
    path: `${AGENT_ROOTS[0]}/${id}`,
    agent_id: id,
    name,
  }));
  return [spaces, rootLabels()] as const;
};
