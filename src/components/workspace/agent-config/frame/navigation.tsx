import { Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { SidebarNavButton } from "#src/components/ui/sidebar-nav-button.tsx";
import { useTranslation } from "#src/i18n/agent.ts";
import type { Agent } from "#src/stores/workspace/index.ts";
import { type AgentConfigKey, NAV_ITEMS } from "./nav-items.ts";

type NavigationProps = {
  agent: Agent;
  current: AgentConfigKey;
  counts: Partial<Record<AgentConfigKey, number | undefined>>;
  /** Those that this agent doesn't have. */
  without: readonly AgentConfigKey[];
  /** A row of chips above the page, in place of a column beside it. */
  narrow: boolean;
  card: ReactNode;
  onOpen: (key: AgentConfigKey) => void;
  /** Absent for an agent that always stays. */
  onDelete?: (() => void) | undefined;
};

/** The pages of an agent's settings, and the way to be rid of the agent. */
export function Navigation(props: NavigationProps) {
  const { agent, current, counts, without, narrow, card, onOpen, onDelete } = props;
  const { t } = useTranslation("agent");
  const items = NAV_ITEMS.filter(({ key, isThere = () => true }) => isThere() && !without.includes(key));
  const shape = narrow ? "w-auto h-9 shrink-0" : "h-11";
  const rows = items.map(({ key, icon: Icon }) => {
    const count = counts[key];
    return (
      <SidebarNavButton
        key={key}
        icon={<Icon aria-hidden strokeWidth={1.75} />}
        label={t(`nav.${key}`)}
        active={key === current}
        className={shape}
        trailing={count ? <span className="text-footnote text-tertiary tabular-nums">{count}</span> : undefined}
        onClick={() => onOpen(key)}
      />
    );
  });
  const deletion = onDelete && (
    <SidebarNavButton
      icon={<Trash2 aria-hidden strokeWidth={1.75} />}
      label={t("nav.delete", { name: agent.name })}
      title={t("nav.delete", { name: agent.name })}
      className={cn(
        shape,
        "text-error hover:text-error [&>svg:first-child]:text-error",
        narrow ? "max-w-60" : "mt-auto",
      )}
      onClick={onDelete}
    />
  );
  if (!narrow) {
    return (
      <nav
        aria-label={t("settingsOf", { name: agent.name })}
        data-pane=""
        className="wall-scroll mx-0 flex w-66 shrink-0 flex-col pt-4 pb-4 pl-3"
      >
        <div className="mb-2">{card}</div>
        {rows}
        {deletion}
      </nav>
    );
  }
  return (
    <nav aria-label={t("settingsOf", { name: agent.name })} className="shrink-0 px-2 pt-2">
      <div className="max-w-80 pr-12">{card}</div>
      <div className="flex gap-1 overflow-x-auto p-1">
        {rows}
        {deletion}
      </div>
    </nav>
  );
}
