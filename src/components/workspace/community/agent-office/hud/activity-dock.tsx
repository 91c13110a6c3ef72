import { useMemo, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/community.ts";
import { buildOfficeActivityDockModel, type OfficeActivityDockModel } from "./dock-model.ts";
import type { OfficeNews } from "./news.ts";
import type { OfficeStanding } from "./standings.ts";
import { OfficeStandingText, OfficeStateSign } from "./state-sign.tsx";

/** With a small team one sees everybody at a glance. */
const COUNTED_FROM = 7;

interface OfficeActivityDockProps {
  standings: readonly OfficeStanding[];
  news: OfficeNews;
  openAgentIds: readonly string[];
  onAgentSelect: (agentId: string) => void;
  /** The pointer is on somebody's row, or on none. */
  onAgentHover: (agentId: string | null) => void;
}
/** What everybody is at, in a few lines over the office: first who needs the user. */
export function OfficeActivityDock(props: OfficeActivityDockProps) {
  const { standings, news, openAgentIds, onAgentSelect, onAgentHover } = props;
  const model = useMemo(
    () =>
      buildOfficeActivityDockModel(
        standings.map(({ agent: { id }, state }) => ({
          agentId: id,
          attention: state === "clarify",
          state,
          unreadCount: news.get(id)?.length ?? 0,
        })),
      ),
    [standings, news],
  );
  const byId = useMemo(() => new Map(standings.map((standing) => [standing.agent.id, standing])), [standings]);
  // No row moves away from under the pointer.
  const [held, setHeld] = useState<readonly string[]>();
  // In a narrow office it makes room for a window, until somebody wants to see it all the same.
  const [unfolded, setUnfolded] = useState<readonly string[]>([]);
  const isFolded = openAgentIds.length > 0 && unfolded !== openAgentIds;
  const ids = model.orderedAgentIds;
  const order = held?.length === ids.length && held.every((id) => byId.has(id)) ? held : ids;
  return (
    <div
      data-office-activity-dock=""
      onPointerEnter={() => setHeld(ids)}
      onPointerLeave={() => setHeld(undefined)}
      className={cn(
        "absolute bottom-4 left-4 z-5 flex max-h-[min(20rem,45%)] max-w-[calc(100%-2rem)] flex-col overflow-hidden rounded-card bg-elevated shadow-float",
        isFolded ? "w-76 @max-[760px]/office:w-fit" : "w-76 @max-[440px]/office:bottom-18",
      )}
    >
      {isFolded && (
        <button
          type="button"
          tabIndex={-1}
          aria-hidden
          className="hidden cursor-pointer text-left hover:bg-fill-hover @max-[760px]/office:block"
          onClick={() => setUnfolded(openAgentIds)}
        >
          <Counts model={model} />
        </button>
      )}
      {standings.length >= COUNTED_FROM && (
        <div className={cn("shrink-0 border-b border-line", isFolded && "@max-[760px]/office:hidden")}>
          <Counts model={model} />
        </div>
      )}
      <div
        className={cn(
          "grid grid-cols-[fit-content(8rem)_minmax(0,1fr)_auto] overflow-y-auto p-1.5",
          isFolded && "@max-[760px]/office:hidden",
        )}
      >
        {order.map((id) => {
          const { agent, state, text, isNews } = byId.get(id)!;
          return (
            <button
              key={id}
              type="button"
              data-office-answers-of={id}
              // The roster beside it is there for keyboard and screen reader.
              tabIndex={-1}
              aria-hidden
              className={cn(
                "col-span-full grid h-8.5 cursor-pointer grid-cols-subgrid items-center gap-3 rounded-control px-2.5 text-left text-footnote transition-colors hover:bg-fill-hover",
                openAgentIds.includes(id) && "bg-fill",
              )}
              onClick={() => onAgentSelect(id)}
              onPointerEnter={() => onAgentHover(id)}
              onPointerLeave={() => onAgentHover(null)}
            >
              <span dir="auto" className="min-w-14 truncate font-medium">
                {agent.name}
              </span>
              <OfficeStandingText state={state} text={text} isNews={isNews} />
              <OfficeStateSign state={state} />
            </button>
          );
        })}
      </div>
    </div>
  );
}

function Counts({ model }: { model: OfficeActivityDockModel }) {
  const { t } = useTranslation("community");
  const parts = (["attention", "failed", "unread", "active"] as const).flatMap((name) => {
    const count = model[`${name}Count`];
    return count > 0 ? t(`office.dock.${name}`, { count }) : [];
  });
  return (
    <p className="truncate px-4 py-2 text-footnote text-secondary">{parts.join(" · ") || t("office.dock.idle")}</p>
  );
}
