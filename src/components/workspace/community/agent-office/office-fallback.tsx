import { MonitorOff } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/community.ts";
import type { OfficeAgent } from "./domain/office-agent.ts";
import { OfficeStateSign } from "./hud/state-sign.tsx";
import { officeStateText } from "./state-text.ts";

interface OfficeFallbackProps {
  agents: readonly OfficeAgent[];
  reason: string;
  onAgentSelect: (agentId: string) => void;
  onRetry?: (() => void) | undefined;
  /** What has been opened stands below the list. */
  children: ReactNode;
}
/** Everybody as a list, where there is no picture. */
export function OfficeFallback({ agents, reason, onAgentSelect, onRetry, children }: OfficeFallbackProps) {
  const { t } = useTranslation("community");
  return (
    <div className="flex min-h-115 flex-1 flex-col overflow-y-auto">
      <div className="flex min-h-14 items-center gap-3 border-b border-line px-5 py-2 text-small text-secondary">
        <MonitorOff aria-hidden className="size-4 shrink-0 text-rest" />
        <span className="min-w-0 flex-1">{reason}</span>
        {onRetry && (
          <Button size="sm" variant="outline" onClick={onRetry}>
            {t("office.retry")}
          </Button>
        )}
      </div>
      <div className="grid grid-cols-1 gap-x-2 p-2 sm:grid-cols-2 lg:grid-cols-3">
        {agents.map((agent) => (
          <button
            key={agent.id}
            type="button"
            aria-label={`${agent.name}: ${officeStateText(t, agent)}`}
            className="flex min-w-0 cursor-pointer items-center gap-4 rounded-control px-4 py-2 text-left transition-colors hover:bg-fill-hover"
            onClick={() => onAgentSelect(agent.id)}
          >
            <span
              aria-hidden
              className="size-1.5 shrink-0 rounded-full"
              style={{ backgroundColor: agent.state === "idle" ? "#94A3B8" : agent.accent }}
            />
            <span className="min-w-0 flex-1">
              <span className="block truncate text-small">{agent.name}</span>
              <span
                className={cn("block truncate text-footnote", agent.state === "error" ? "text-error" : "text-tertiary")}
              >
                {officeStateText(t, agent)}
              </span>
            </span>
            <OfficeStateSign state={agent.state} />
          </button>
        ))}
      </div>
      {children}
    </div>
  );
}
