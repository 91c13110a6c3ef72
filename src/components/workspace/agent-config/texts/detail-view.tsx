import { useTranslation } from "#src/i18n/agent.ts";
import { agentKey, type AgentPlace, loadAgentConfigs, useAgentTexts } from "#src/stores/agent-texts/index.ts";
import { AgentPage } from "../frame/agent-page.tsx";
import { LoadedTexts } from "./loaded-texts.tsx";

/** A file that the agent works by, to be read. */
export function DetailView({ place, fileKey }: { place: AgentPlace; fileKey: "AGENTS" }) {
  const { t } = useTranslation("agent");
  const files = useAgentTexts((texts) => texts.files[agentKey(place)]);
  return (
    <AgentPage title={t(`nav.${fileKey}`)} intro={t("rules.intro")}>
      <LoadedTexts loaded={files} onRetry={() => void loadAgentConfigs(place)}>
        {(value) => (
          <textarea
            readOnly
            dir="auto"
            spellCheck={false}
            aria-label={t(`nav.${fileKey}`)}
            className="field-sizing-content w-full resize-none bg-transparent font-mono text-footnote outline-offset-8"
            value={value[fileKey]}
          />
        )}
      </LoadedTexts>
    </AgentPage>
  );
}
