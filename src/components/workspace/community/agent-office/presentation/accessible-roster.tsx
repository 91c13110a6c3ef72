import { useId } from "react";
import { useTranslation } from "#src/i18n/community.ts";
import type { OfficeStanding } from "../hud/standings.ts";
import { OfficeStandingText } from "../hud/state-sign.tsx";
import { officeStateText } from "../state-text.ts";

interface OfficeAgentAccessibleRosterProps {
  standings: readonly OfficeStanding[];
  onAgentSelect: (agentId: string) => void;
  /** What its figure can do is asked for. */
  onAgentCommand: (agentId: string) => void;
}
/** The office for keyboard and screen reader: out of sight until the focus gets there. */
export function OfficeAgentAccessibleRoster(props: OfficeAgentAccessibleRosterProps) {
  const { standings, onAgentSelect, onAgentCommand } = props;
  const { t } = useTranslation("community");
  const id = useId();
  return (
    <section
      aria-label={t("office.title")}
      data-office-titlebar-safe-zone="true"
      className="pointer-events-none absolute top-3 left-3 z-20 max-h-[min(70vh,32rem)] w-72 -translate-y-2 overflow-y-auto rounded-card bg-elevated p-3 opacity-0 shadow-float transition-[opacity,translate] focus-within:pointer-events-auto focus-within:translate-y-0 focus-within:opacity-100"
    >
      <h2 className="px-2 pb-1 text-footnote text-tertiary">{t("office.subtitle", { count: standings.length })}</h2>
      <ul>
        {standings.map((standing, index) => (
          <li key={standing.agent.id} className="flex items-baseline gap-2 px-2 py-1 text-small">
            <button
              type="button"
              aria-describedby={`${id}-agent-state-${index}`}
              className="min-w-0 cursor-pointer truncate rounded-control font-medium"
              onClick={() => onAgentSelect(standing.agent.id)}
              onContextMenu={(event) => {
                event.preventDefault();
                onAgentCommand(standing.agent.id);
              }}
            >
              {standing.agent.name}
            </button>
            <span aria-hidden className="flex min-w-0 flex-1">
              <OfficeStandingText {...standing} />
            </span>
            {/* Steps and words would be read out one after the other. */}
            <span id={`${id}-agent-state-${index}`} aria-live="polite" aria-atomic="true" className="sr-only">
              {officeStateText(t, { ...standing.agent, state: standing.state })}
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}
