import { useTranslation } from "#src/i18n/content.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { type DisplayPathOptions } from "#src/utils/device-files/display-path.ts";
import { rootLabels } from "#src/utils/device-files/root-labels.ts";
import { usePrivateAgentPath } from "../private-agent-path.tsx";

/** Turns a path of the device into what the user calls the place, in one of the forms that there are for it. */
export function useReadablePath(format: (path: string, options: DisplayPathOptions) => string) {
  useTranslation("content");
  const listed = useWorkspaceStore((state) => state.agents);
  const own = usePrivateAgentPath();
  const agents = own
    ? [{ id: own.agentId, name: own.label }, ...listed.filter(({ id }) => id !== own.agentId)]
    : listed;
  const currentAgentId = useWorkspaceStore((state) => state.currentAgentId);
  return (path: string) => format(path, { agents, ...rootLabels(), ...(currentAgentId && { currentAgentId }) });
}
