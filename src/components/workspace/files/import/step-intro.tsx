import type { AgentId } from "#shared/agent-context.ts";
import { Button } from "#src/components/ui/button.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import { continueImport, cutImportOf, grantAndScan } from "#src/stores/agent-context/wizard.ts";
import { AGENT_NAMES } from "#src/utils/agent-context/agent-names.ts";
import { AgentIcon } from "./agent-icon.tsx";

const STATES = {
  ready: "contextImport.roots.sessions",
  missing: "contextImport.state.missing",
  no_permission: "contextImport.state.noPermission",
  not_installed: "contextImport.state.notInstalled",
  unknown: "contextLibrary.localContext.status.unknown",
} as const;

/** The agents of this computer. */
export function StepIntro() {
  const { t } = useTranslation("content");
  const probe = useAgentContextImportStore((state) => state.probe);
  const imports = useAgentContextImportStore((state) => state.imports);
  const detection = useAgentContextImportStore((state) => state.detection);
  const countOf = (agent: AgentId) => detection?.agents.find((one) => one.agent === agent)?.counts?.sessions;
  return (
    <>
      <p>{t("contextImport.entry.intro")}</p>
      {!probe && <SkeletonText lines={3} className="pt-5" />}
      {probe?.agents.length === 0 && <p className="pt-5">{t("contextImport.intro.noAgents")}</p>}
      <ul className="mt-3 divide-y divide-line">
        {probe?.agents.map(({ agent, state }) => {
          const count = countOf(agent);
          const isReady = state === "ready";
          const cut = cutImportOf(imports, agent);
          return (
            <li key={agent} className="flex min-h-16 items-center gap-3 py-3">
              <AgentIcon agent={agent} />
              <span className="min-w-0 flex-1">
                <span className="block font-medium text-primary">{AGENT_NAMES[agent]}</span>
                <span className="block text-footnote">
                  {isReady && count !== undefined
                    ? t("contextImport.footprints.sessions", { count })
                    : t(STATES[state])}
                </span>
              </span>
              {cut && (
                <Button
                  aria-label={`${t("contextImport.result.continue")}: ${AGENT_NAMES[agent]}`}
                  onClick={() => void continueImport(cut)}
                >
                  {t("contextImport.result.continue")}
                </Button>
              )}
              <Button
                variant="outline"
                disabled={!isReady}
                aria-label={`${t("contextImport.entry.action")}: ${AGENT_NAMES[agent]}`}
                onClick={() => void grantAndScan(agent)}
              >
                {t("contextImport.entry.action")}
              </Button>
            </li>
          );
        })}
      </ul>
    </>
  );
}
