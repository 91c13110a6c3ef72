import { MonitorOff } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/community.ts";
import type { OfficeStanding } from "./hud/standings.ts";
import { OfficeStandingText, OfficeStateSign } from "./hud/state-sign.tsx";

interface OfficeFallbackProps {
  reason: string;
  onRetry?: (() => void) | undefined;
  /** The agents, and below them what has been opened. */
  children: ReactNode;
}
/** The office where there is no picture. */
export function OfficeFallback({ reason, onRetry, children }: OfficeFallbackProps) {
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
      {children}
    </div>
  );
}

interface OfficeAgentListProps {
  standings: readonly OfficeStanding[];
  onAgentSelect: (agentId: string) => void;
}
/** Everybody as a list. */
export const OfficeAgentList = ({ standings, onAgentSelect }: OfficeAgentListProps) => (
  <div className="grid grid-cols-1 gap-x-2 p-2 sm:grid-cols-2 lg:grid-cols-3">
    {standings.map(({ agent: { id, name, accent }, ...standing }) => (
      <button
        key={id}
        type="button"
        aria-label={`${name}: ${standing.text}`}
        className="flex min-w-0 cursor-pointer items-center gap-4 rounded-control px-4 py-2 text-left transition-colors hover:bg-fill-hover"
        onClick={() => onAgentSelect(id)}
      >
        <span
          aria-hidden
          className="size-1.5 shrink-0 rounded-full"
          style={{ backgroundColor: standing.state === "idle" ? "#94A3B8" : accent }}
        />
        <span className="min-w-0 flex-1">
          <span className="block truncate text-small">{name}</span>
          <OfficeStandingText {...standing} />
        </span>
        <OfficeStateSign state={standing.state} />
      </button>
    ))}
  </div>
);
