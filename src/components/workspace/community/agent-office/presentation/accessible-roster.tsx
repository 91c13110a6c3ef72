import { useId } from "react";
import { useTranslation } from "#src/i18n/community.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { officeStateText } from "../state-text.ts";

interface OfficeAgentAccessibleRosterProps {
  agents: readonly OfficeAgent[];
  onAgentSelect: (agentId: string) => void;
}
/** The office for keyboard and screen reader: out of sight until the focus gets there. */
export function OfficeAgentAccessibleRoster({ agents, onAgentSelect }: OfficeAgentAccessibleRosterProps) {
  const { t } = useTranslation("community");
  const id = useId();
  return (
    <section
      aria-label={t("office.title")}
      data-office-titlebar-safe-zone="true"
      className="pointer-events-none absolute top-3 left-3 z-20 max-h-[min(70vh,32rem)] w-72 -translate-y-2 overflow-y-auto rounded-card bg-elevated p-3 opacity-0 shadow-float transition-[opacity,translate] focus-within:pointer-events-auto focus-within:translate-y-0 focus-within:opacity-100"
    >
      <h2 className="px-2 pb-1 text-footnote text-tertiary">{t("office.subtitle", { count: agents.length })}</h2>
      <ul>
        {agents.map((agent, index) => (
          <li key={agent.id} className="flex items-baseline gap-2 px-2 py-1 text-small">
            <button
              type="button"
              aria-describedby={`${id}-agent-state-${index}`}
              className="min-w-0 cursor-pointer truncate rounded-control font-medium"
              onClick={() => onAgentSelect(agent.id)}
            >
              {agent.name}
            </button>
            <span
              id={`${id}-agent-state-${index}`}
              aria-live="polite"
              aria-atomic="true"
              className="truncate text-footnote text-tertiary"
            >
              {officeStateText(t, agent)}
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}
