import type { LeaveForNavigation } from "#src/components/workspace/schedule/use-task-conversation.ts";
import { PanelScheduledTasks } from "#src/components/workspace/schedule/panel-scheduled-tasks.tsx";
import { useTranslation } from "#src/i18n/agent.ts";
import type { AgentPlace } from "#src/stores/agent-texts/index.ts";
import type { Agent } from "#src/stores/workspace/index.ts";
import { ConnectorAccessView } from "./connections/connector-access-view.tsx";
import type { AgentConnectors } from "./connections/use-agent-connectors.ts";
import { FileAuthView } from "./file-auth-view.tsx";
import { AgentPage } from "./frame/agent-page.tsx";
import type { AgentConfigKey } from "./frame/nav-items.ts";
import { SkillsView } from "./skills/skills-view.tsx";
import { DetailView } from "./texts/detail-view.tsx";
import { MemoryLogView } from "./texts/memory-log-view.tsx";
import { SectionsEditView } from "./texts/sections-edit-view.tsx";
import { SoulView } from "./texts/soul-view.tsx";

type AgentConfigDetailPageProps = {
  agent: Agent;
  place: AgentPlace;
  fileKey: AgentConfigKey;
  connectors: AgentConnectors;
  onConnect: () => void;
  onNavigateAway: LeaveForNavigation;
};

/** The page that belongs to one entry of the navigation. */
export function AgentConfigDetailPage(props: AgentConfigDetailPageProps) {
  const { agent, place, fileKey, connectors, onConnect, onNavigateAway } = props;
  const { t } = useTranslation("agent");
  switch (fileKey) {
    case "soul":
      return <SoulView agent={agent} place={place} leave={onNavigateAway} />;
    case "USER":
    case "MEMORY":
      return <SectionsEditView agent={agent} place={place} fileKey={fileKey} />;
    case "MEMORY_LOG":
      return <MemoryLogView agent={agent} place={place} />;
    case "SKILLS":
      return <SkillsView place={place} />;
    case "connector-access":
      return <ConnectorAccessView agent={agent} connectors={connectors} onConnect={onConnect} />;
    case "file-auth":
      return <FileAuthView agent={agent} place={place} />;
    case "scheduled-tasks":
      return (
        <AgentPage title={t("nav.scheduled-tasks")} plain>
          <div className="mx-auto flex min-h-0 w-full max-w-180 flex-1 flex-col px-4 max-md:px-0">
            <PanelScheduledTasks defaultAgentId={agent.id} embedded onNavigateAway={onNavigateAway} />
          </div>
        </AgentPage>
      );
    case "AGENTS":
      return <DetailView place={place} fileKey={fileKey} />;
    default:
      return null;
  }
}
