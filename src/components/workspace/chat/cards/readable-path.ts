import { useTranslation } from "#src/i18n/content.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { formatProducedFileDisplayFolder } from "#src/utils/chat-text/device-display-path.ts";
import { usePrivateAgentPath } from "../private-agent-path.tsx";

/** Turns a path of the device into what the user calls the place. */
export function useReadablePath(): (path: string) => string {
  const { t } = useTranslation("content");
  const listed = useWorkspaceStore((state) => state.agents);
  const own = usePrivateAgentPath();
  const agents = own
    ? [{ id: own.agentId, name: own.label }, ...listed.filter(({ id }) => id !== own.agentId)]
    : listed;
  const currentAgentId = useWorkspaceStore((state) => state.currentAgentId);
  const labels = { myFilesLabel: t("files.userFiles"), agentsLabel: t("files.agentSpace") };
  return (path) =>
    formatProducedFileDisplayFolder(path, { agents, ...labels, ...(currentAgentId && { currentAgentId }) });
}
