import { ChevronsUpDown, Plus } from "lucide-react";
import { AgentAvatar } from "#src/components/ui/agent-avatar.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/agent.ts";
import { type Agent, useWorkspaceStore } from "#src/stores/workspace/index.ts";

/** No device names an agent like that. */
const NEW = "\0new";

type AgentCardProps = { agent: Agent; onChoose: (agentId: string) => void; onNew: () => void };

/** Whose settings these are, and the way to the other agents. */
export function AgentCard({ agent, onChoose, onNew }: AgentCardProps) {
  const { t } = useTranslation("agent");
  const agents = useWorkspaceStore((state) => state.agents);
  return (
    <Dropdown
      className="w-full"
      menuClassName="w-60 [--most:24rem]"
      items={[
        ...agents.map(({ id, name }) => ({ key: id, label: name, selected: id === agent.id })),
        { type: "divider", key: "divider" },
        { key: NEW, label: t("create.title"), icon: <Plus className="size-4" strokeWidth={1.75} /> },
      ]}
      onSelect={(key) => (key === NEW ? onNew() : key !== agent.id && onChoose(key))}
    >
      <button
        type="button"
        aria-label={t("choose", { name: agent.name })}
        title={agent.name}
        className="flex w-full cursor-pointer items-center gap-3 rounded-card px-3 py-2 text-left transition-colors hover:bg-track"
      >
        <AgentAvatar agent={agent} size="md" decorative className="size-11" />
        <span className="min-w-0 flex-1">
          <span dir="auto" className="block truncate text-left text-small font-semibold">
            {agent.name}
          </span>
          {agent.description && (
            <span dir="auto" className="block truncate text-left text-caption text-secondary">
              {agent.description}
            </span>
          )}
        </span>
        <ChevronsUpDown aria-hidden className="size-4 shrink-0 text-rest" strokeWidth={1.75} />
      </button>
    </Dropdown>
  );
}
