import { useState } from "react";
import { AGENT_CONTEXT_AGENT_IDS, type AgentFound, type AgentId } from "#shared/agent-context.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { GhostButton } from "#src/components/ui/settings/rows.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { retryBackup, setDataDir } from "#src/stores/agent-context/footprints.ts";
import { useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import { setConnected } from "#src/stores/agent-context/switches.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { AGENT_NAMES } from "#src/utils/agent-context/agent-names.ts";
import { AgentIcon } from "../agent-icon.tsx";
import { DataFolderDialog } from "./data-folder-dialog.tsx";
import { sourceFailureText, statusOf } from "./source-status.ts";
import { SourceStatusLine } from "./source-status-line.tsx";

/** Each agent of this computer, and whether it is backed up. */
export const AgentRows = () => (
  <ul className="divide-y divide-line">
    {AGENT_CONTEXT_AGENT_IDS.map((agent) => (
      <AgentRow key={agent} agent={agent} />
    ))}
  </ul>
);

function AgentRow({ agent }: { agent: AgentId }) {
  const { t } = useTranslation("content");
  const state = useAgentContextImportStore();
  const deviceSn = useConnectionStore(({ result }) => result?.deviceSn ?? null);
  const [isChoosing, setChoosing] = useState(false);
  const found = state.detection?.agents.find((one) => one.agent === agent);
  const isConnected = state.autoBackup?.enabled === true && state.syncSettings?.connected[agent] === true;
  const status = statusOf(state, agent, deviceSn);
  const failure = found?.failure && sourceFailureText(found.failure);
  const retry = () => retryBackup(agent, status.kind === "failed" ? status.failure.code : undefined);
  const canConnect = found?.detected === true || isConnected;
  return (
    <li className="flex min-h-18 items-center gap-3 py-3">
      <AgentIcon agent={agent} />
      <div className="min-w-0 flex-1">
        <div className="text-small font-medium">{AGENT_NAMES[agent]}</div>
        <div className="flex flex-wrap gap-x-2 text-footnote text-secondary">
          <SourceCounts found={found} />
          {failure && !isConnected && <span className="text-error">{t(failure.key, failure.with)}</span>}
          <SourceStatusLine status={status} onRetry={retry} />
        </div>
        {found && <div className="truncate text-footnote text-tertiary">{found.dataDir.displayPath}</div>}
      </div>
      <Dropdown
        placement="bottomRight"
        items={[
          { key: "change", label: t("contextImport.footprints.folder.change") },
          {
            key: "usual",
            label: t("contextImport.footprints.folder.usual"),
            disabled: found?.dataDir.custom !== true,
          },
        ]}
        onSelect={(key) => (key === "change" ? setChoosing(true) : void setDataDir(agent, null))}
      >
        <GhostButton ariaLabel={`${t("contextImport.footprints.folder.label")}: ${AGENT_NAMES[agent]}`}>
          {t("contextImport.footprints.folder.field")}
        </GhostButton>
      </Dropdown>
      <Switch
        checked={isConnected}
        disabled={!canConnect}
        ariaLabel={t("contextImport.footprints.connect", { agent: AGENT_NAMES[agent] })}
        onCheckedChange={(next) => void setConnected(agent, next)}
      />
      <DataFolderDialog agent={agent} open={isChoosing} onClose={() => setChoosing(false)} />
    </li>
  );
}

function SourceCounts({ found }: { found: AgentFound | undefined }) {
  const { t } = useTranslation("content");
  if (!found) return null;
  if (!found.counts) return found.failure ? null : <span>{t("contextImport.footprints.notFound")}</span>;
  const { sessions: count, projects, capped } = found.counts;
  return (
    <span className="tabular-nums">
      {t(capped ? "contextImport.footprints.sessionsCapped" : "contextImport.footprints.sessions", { count })}
      {projects !== undefined && ` · ${t("contextImport.footprints.projects", { count: projects })}`}
    </span>
  );
}
