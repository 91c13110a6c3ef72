import { useTranslation } from "#src/i18n/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { formatProducedFileDisplayFolder } from "#src/utils/chat-text/device-display-path.ts";

/** Turns a path of the device into what the user calls the place. */
export function useReadablePath(): (path: string) => string {
  const { t } = useTranslation("content");
  const agents = useWorkspaceStore((state) => state.agents);
  const currentAgentId = useWorkspaceStore((state) => state.currentAgentId);
  const labels = { myFilesLabel: t("files.userFiles"), agentsLabel: t("files.agentSpace") };
  return (path) =>
    formatProducedFileDisplayFolder(path, { agents, ...labels, ...(currentAgentId && { currentAgentId }) });
}
