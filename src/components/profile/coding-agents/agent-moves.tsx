import { useEffect } from "react";
import type { FoundAgent } from "#shared/agent-bundles.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { GhostButton, InfoPanel, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import {
  decideAgent,
  dropBundle,
  findAgents,
  packAgent,
  sendAgent,
  stopAgent,
  useAgentBundles,
} from "#src/stores/agent-bundles/index.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";

/** Agents of this computer that can move to the device as a whole. Nothing stands here where none can. */
export function AgentMoves() {
  const { t } = useTranslation("profile");
  const agents = useAgentBundles((state) => state.agents);
  const device = deviceNameOf(useConnectionStore(({ targetSn }) => targetSn));
  const connected = useConnectionStore((state) => (selectIsConnected(state) ? state.targetSn : null));
  useEffect(() => {
    findAgents(connected).catch((error: unknown) => {
      console.warn("[agent-bundles] agents can't be listed:", error);
    });
  }, [connected]);
  if (!agents.length) return null;
  return (
    <div>
      <InfoPanel title={t("agentMoves.title", { device })}>
        {agents.map((agent) => (
          <AgentRow key={agent.id} agent={agent} device={device} />
        ))}
      </InfoPanel>
      <p className="mt-2 text-footnote text-secondary">{t("agentMoves.note", { device })}</p>
    </div>
  );
}

function AgentRow({ agent, device }: { agent: FoundAgent; device: string }) {
  const { t } = useTranslation("profile");
  const confirm = useConfirm();
  const move = useAgentBundles(({ moves }) => moves[agent.id]);
  const name = agent.name || agent.id;
  const bring = async () => {
    const bundle = (move?.step === "failed" && move.bundle) || (await packAgent(agent));
    if (!bundle) return;
    const isSure = await confirm({
      title: t("agentMoves.confirm.title", { agent: name, device }),
      description: t("agentMoves.confirm.text", {
        count: bundle.sessions,
        size: formatBytes(bundle.plaintextSizeBytes),
      }),
      confirmLabel: t("agentMoves.bring"),
      cancelLabel: t("agentMoves.confirm.cancel"),
    });
    await (isSure ? sendAgent(agent.id, bundle) : dropBundle(agent.id));
  };
  const decide = async (decision: "keep_both" | "replace") => {
    const isSure =
      decision === "keep_both" ||
      (await confirm({
        appearance: "standard",
        status: "warning",
        title: t("agentMoves.decisions.replaceTitle", { agent: name, device }),
        description: t("agentMoves.decisions.replaceText"),
        confirmLabel: t("agentMoves.decisions.replace"),
        cancelLabel: t("agentMoves.confirm.cancel"),
        tone: "destructive",
      }));
    if (isSure) decideAgent(agent.id, decision);
  };
  const isIdle = !move || move.step === "done" || move.step === "failed";
  const isOnItsWay = move?.step === "sending" || move?.step === "arriving" || move?.step === "asked";
  return (
    <ProfileSettingRow
      label={name}
      status={
        move?.step === "failed"
          ? t(`agentMoves.failed.${move.reason}`, { device })
          : move && t(`agentMoves.steps.${move.step}`, { device })
      }
      statusTone={move?.step === "failed" ? "error" : move?.step === "done" ? "success" : "muted"}
      statusRole="status"
      control={
        isOnItsWay && (
          <>
            {move.step === "sending" && (
              <Progress value={move.part} ariaLabel={t("agentMoves.steps.sending", { device })} />
            )}
            {move.step === "asked" &&
              (["keep_both", "replace"] as const).map((decision) => (
                <GhostButton key={decision} onClick={() => void decide(decision)}>
                  {t(`agentMoves.decisions.${decision}`)}
                </GhostButton>
              ))}
            <GhostButton onClick={() => stopAgent(agent.id)}>{t("agentMoves.stop")}</GhostButton>
          </>
        )
      }
      {...(isIdle && {
        actionLabel: move?.step === "failed" ? t("agentMoves.again") : t("agentMoves.bring"),
        actionAriaLabel: t("agentMoves.label", { agent: name }),
        onAction: () => void bring(),
      })}
    />
  );
}
