import { CircleQuestionMark } from "lucide-react";
import { useMemo } from "react";
import { useTranslation } from "#src/i18n/community.ts";
import type { OfficeAgent } from "./domain/office-agent.ts";
import { officeActivityText, officeStateText } from "./state-text.ts";

/** Who needs the user comes first, then who works, then the others. */
const priority: Record<OfficeAgent["state"], number> = {
  clarify: 0,
  error: 1,
  done: 2,
  tool: 3,
  replying: 3,
  thinking: 3,
  idle: 4,
};
export const orderedByNeed = <Agent extends Pick<OfficeAgent, "state">>(agents: readonly Agent[]): Agent[] =>
  [...agents].sort((left, right) => priority[left.state] - priority[right.state]);

interface OfficeActivityDockProps {
  agents: readonly OfficeAgent[];
  /** What each figure is doing, by agent. */
  activities: ReadonlyMap<string, string>;
  onAgentSelect: (agentId: string) => void;
}
/** What everybody is at, in a few lines over the office. */
export function OfficeActivityDock({ agents, activities, onAgentSelect }: OfficeActivityDockProps) {
  const { t } = useTranslation("community");
  const ordered = useMemo(() => orderedByNeed(agents), [agents]);
  return (
    <div
      data-office-activity-dock=""
      className="absolute bottom-4 left-4 z-5 hidden max-h-56 w-76 overflow-y-auto rounded-card bg-elevated p-1.5 shadow-float md:block"
    >
      {ordered.map((agent) => (
        <button
          key={agent.id}
          type="button"
          // The roster beside it is there for keyboard and screen reader.
          tabIndex={-1}
          aria-hidden
          className="flex h-8.5 w-full cursor-pointer items-center gap-3 rounded-control px-2.5 text-left text-footnote transition-colors hover:bg-fill-hover"
          onClick={() => onAgentSelect(agent.id)}
        >
          <span className="w-16 shrink-0 truncate font-medium">{agent.name}</span>
          <span className="min-w-0 flex-1 truncate text-tertiary">
            {agent.state === "idle" ? officeActivityText(t, activities.get(agent.id)) : officeStateText(t, agent)}
          </span>
          {agent.state === "clarify" && <CircleQuestionMark className="size-3.5 shrink-0 text-link" />}
          {priority[agent.state] === 3 && <span className="size-1.5 shrink-0 rounded-[1.5px] bg-lamp motion-blink" />}
        </button>
      ))}
    </div>
  );
}
