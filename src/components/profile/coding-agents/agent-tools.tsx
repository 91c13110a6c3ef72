import { useEffect, useEffectEvent, useState } from "react";
import type { AiHost, AiHostSnapshot, AiHostStatus } from "#shared/ai-host.ts";
import { InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/profile.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { desktop } from "#src/utils/desktop.ts";

const NAMES: Record<AiHost, string> = { codex: "Codex", "claude-code": "Claude Code", workbuddy: "WorkBuddy" };

/** Settings of other programs change without a word, so they are looked at again whenever the user comes back. */
function useAgentTools() {
  const [snapshot, setSnapshot] = useState<AiHostSnapshot | null>();
  const [answers, setAnswers] = useState<Partial<Record<AiHost, AiHostStatus>>>({});
  const [pending, setPending] = useState<readonly AiHost[]>([]);
  const look = async () => setSnapshot((await desktop()?.aiHosts?.snapshot?.()) ?? null);
  const onLook = useEffectEvent(look);
  useEffect(() => {
    const again = () => void onLook();
    again();
    return onFocus(again);
  }, []);
  const change = async (id: AiHost, wanted: boolean) => {
    setPending((others) => [...others, id]);
    const answer = await desktop()?.aiHosts?.[wanted ? "enable" : "disable"]?.(id);
    setAnswers((others) => ({ ...others, [id]: answer?.state === "failed" ? answer : undefined }));
    await look();
    setPending((others) => others.filter((other) => other !== id));
  };
  return { snapshot, answers, pending, change };
}

/** Which coding agents on this computer have the application's own tools. */
export function AgentTools() {
  const { t } = useTranslation("profile");
  const { snapshot, answers, pending, change } = useAgentTools();
  if (snapshot === undefined) return <SkeletonText lines={3} />;
  return (
    <div>
      <InfoPanel title={t("agentTools.tools")}>
        {snapshot?.hosts.map((status) => (
          <AgentRow
            key={status.id}
            status={status}
            failure={answers[status.id]}
            isReady={snapshot.quarnReady}
            isPending={pending.includes(status.id)}
            onChange={(wanted) => void change(status.id, wanted)}
          />
        ))}
      </InfoPanel>
      <p className="mt-2 text-footnote text-secondary">
        {snapshot?.quarnReady ? t("agentTools.note") : t(`agentTools.failed.${snapshot?.quarnError ?? "unknown"}`)}
      </p>
    </div>
  );
}

type RowProps = {
  status: AiHostStatus;
  failure: AiHostStatus | undefined;
  isReady: boolean;
  isPending: boolean;
  onChange: (wanted: boolean) => void;
};

function AgentRow({ status: { id, state, command }, failure, isReady, isPending, onChange }: RowProps) {
  const { t } = useTranslation("profile");
  const isOn = state === "connected" || state === "stale";
  const canChange = isOn || (isReady && state === "available");
  return (
    <ProfileSettingRow
      label={NAMES[id]}
      description={state !== "failed" && !failure && t(`agentTools.states.${state}`, { command })}
      status={failure && t(`agentTools.failed.${failure.error ?? "unknown"}`, { detail: failure.errorDetail })}
      statusTone="error"
      statusRole="alert"
      control={
        (canChange || isPending) && (
          <Switch
            ariaLabel={t("agentTools.label", { agent: NAMES[id] })}
            checked={isOn}
            loading={isPending}
            onCheckedChange={onChange}
          />
        )
      }
      {...(state === "stale" &&
        isReady && { actionLabel: t("agentTools.renew"), onAction: () => onChange(true), disabled: isPending })}
    />
  );
}
