import { useMemo, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/community.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { officeActivityText, officeStateText } from "../state-text.ts";
import type { OfficeAgentWork } from "../work/projection.ts";
import { buildOfficeActivityDockModel, type OfficeActivityDockModel } from "./dock-model.ts";
import { OfficeStateSign } from "./state-sign.tsx";

/** With a small team one sees everybody at a glance. */
const COUNTED_FROM = 7;

interface OfficeActivityDockProps {
  agents: readonly OfficeAgent[];
  work: ReadonlyMap<string, OfficeAgentWork>;
  /** What each figure is doing, by agent. */
  activities: ReadonlyMap<string, string>;
  openAgentIds: readonly string[];
  /** Conversations with words that nobody has read, by agent. */
  news: ReadonlyMap<string, readonly Conversation[]>;
  onAgentSelect: (agentId: string) => void;
  /** The pointer is on somebody's row, or on none. */
  onAgentHover: (agentId: string | null) => void;
}
/** What everybody is at, in a few lines over the office: first who needs the user. */
export function OfficeActivityDock(props: OfficeActivityDockProps) {
  const { agents, work, activities, openAgentIds, news, onAgentSelect, onAgentHover } = props;
  const { t } = useTranslation("community");
  const model = useMemo(
    () =>
      buildOfficeActivityDockModel(
        agents.map(({ id, state }) => ({
          agentId: id,
          attention: state === "clarify",
          state,
          unreadCount: news.get(id)?.length ?? 0,
        })),
      ),
    [agents, news],
  );
  const byId = useMemo(() => new Map(agents.map((agent) => [agent.id, agent])), [agents]);
  // No row moves away from under the pointer.
  const [held, setHeld] = useState<readonly string[]>();
  const ids = model.orderedAgentIds;
  const order = held?.length === ids.length && held.every((id) => byId.has(id)) ? held : ids;
  return (
    <div
      data-office-activity-dock=""
      onPointerEnter={() => setHeld(ids)}
      onPointerLeave={() => setHeld(undefined)}
      className="absolute bottom-4 left-4 z-5 hidden max-h-[min(14rem,40%)] w-76 flex-col overflow-hidden rounded-card bg-elevated shadow-float md:flex"
    >
      {agents.length >= COUNTED_FROM && <Counts model={model} />}
      <div className="overflow-y-auto p-1.5">
        {order.map((id) => {
          const agent = byId.get(id)!;
          const { state } = agent;
          const own = work.get(id);
          const [latest] = news.get(id) ?? [];
          const isAsking = state === "clarify";
          const isAtWork = own?.status === "running";
          const text = isAsking
            ? own?.question || latest?.lastMessage || officeStateText(t, agent)
            : isAtWork
              ? (own.currentStep ?? officeStateText(t, agent))
              : latest
                ? latest.lastMessage || latest.title
                : state === "idle"
                  ? officeActivityText(t, activities.get(id))
                  : officeStateText(t, agent);
          return (
            <button
              key={id}
              type="button"
              data-office-answers-of={id}
              // The roster beside it is there for keyboard and screen reader.
              tabIndex={-1}
              aria-hidden
              className={cn(
                "flex h-8.5 w-full cursor-pointer items-center gap-3 rounded-control px-2.5 text-left text-footnote transition-colors hover:bg-fill-hover",
                openAgentIds.includes(id) && "bg-fill",
              )}
              onClick={() => onAgentSelect(id)}
              onPointerEnter={() => onAgentHover(id)}
              onPointerLeave={() => onAgentHover(null)}
            >
              <span dir="auto" className="w-16 shrink-0 truncate font-medium">
                {agent.name}
              </span>
              <span
                dir="auto"
                className={cn(
                  "min-w-0 flex-1 truncate",
                  isAsking || (latest && !isAtWork) ? "font-medium text-primary" : "text-tertiary",
                )}
              >
                {text}
              </span>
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
    <p className="shrink-0 truncate border-b border-line px-4 py-2 text-footnote text-secondary">
      {parts.join(" · ") || t("office.dock.idle")}
    </p>
  );
}
