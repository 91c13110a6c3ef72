import { useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { isOneOf } from "#shared/readers.ts";
import { useTranslation } from "#src/i18n/obsidian.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";

const LEVELS = ["off", "read", "write"] as const;
type Level = (typeof LEVELS)[number];
type Agent = { id: string; name: string; level: string | undefined };
type Props = { client: LocalServerClient; agents: readonly Agent[]; onChanged: () => Promise<unknown> };

/** What each agent may do in the user's notes. */
export function AgentAccess({ client, agents, onChanged }: Props) {
  const { t } = useTranslation("obsidian");
  const confirm = useConfirm();
  /** What was chosen, until the device has answered. */
  const [chosen, setChosen] = useState<Readonly<Record<string, Level | undefined>>>({});
  const choose = async ({ id }: Agent, name: string, level: Level) => {
    const isSure =
      level !== "write" ||
      (await confirm({
        title: t("agents.writeTitle", { agent: name }),
        description: t("agents.writeText"),
        confirmLabel: t("agents.writeConfirm"),
        cancelLabel: t("agents.writeCancel"),
      }));
    if (!isSure) return;
    setChosen((now) => ({ ...now, [id]: level }));
    const isSo = async () => {
      const now = await client.getAgentDataAccess(id);
      return now.level === level ? now : undefined;
    };
    try {
      const answer = await settled(() => client.setAgentDataAccess(id, level), isSo);
      if (answer?.persisted_but_running_instance_unchanged) notify.info(t("agents.restart"));
    } catch (error) {
      notify.error(changeFailureText(error, t("agents.failed")));
    }
    await onChanged();
    setChosen((now) => ({ ...now, [id]: undefined }));
  };
  return (
    <InfoPanel title={t("agents.title")}>
      {agents.map((agent) => {
        const name = agent.name || t("agents.main");
        const level = chosen[agent.id] ?? (isOneOf(LEVELS, agent.level) ? agent.level : "off");
        return (
          <ProfileSettingRow
            key={agent.id}
            compact
            label={<bdi>{name}</bdi>}
            control={
              <Select
                className="w-40"
                ariaLabel={name}
                value={level}
                disabled={chosen[agent.id] !== undefined}
                options={LEVELS.map((value) => ({ value, label: t(`agents.${value}`) }))}
                onChange={(next) => void choose(agent, name, next)}
              />
            }
          />
        );
      })}
    </InfoPanel>
  );
}
