import { Select } from "#src/components/ui/select.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { channelAgents } from "#src/stores/im-channel/channels.ts";

type Props = { label: string; agentId: string; onChoose: (agentId: string) => void };

/** One of the device's agents. Where there is only one, nothing is to be chosen. */
export function AgentChoice({ label, agentId, onChoose }: Props) {
  const { t } = useTranslation("imChannel");
  const agents = channelAgents();
  if (agents.length < 2) return null;
  return (
    <div className="flex items-center justify-between gap-4">
      <span className="text-small text-secondary">{label}</span>
      <Select
        className="w-48"
        ariaLabel={label}
        value={agentId}
        options={agents.map(({ id, name }) => ({ value: id, label: name || t("list.unnamedAgent") }))}
        onChange={onChoose}
      />
    </div>
  );
}
