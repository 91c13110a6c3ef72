import { desktop } from "#src/utils/desktop.ts";
import { getSessionEpoch, tokenStorage } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../connection/index.ts";

/** What an agent has done while the user may have looked elsewhere. */
export type AgentTurnNotice = {
  /** One event is told once. */
  eventId: string;
  kind: "agent.task.done" | "agent.cron";
  outcome: "completed" | "failed" | "unknown";
  agentId: string;
  sessionId: string;
};

const severities = { completed: "result", failed: "critical", unknown: "info" } as const;

/** Says whether the system has shown it; nothing where no host tells of anything. */
export async function notifyDesktopAgentTurn(turn: AgentTurnNotice): Promise<boolean | undefined> {
  const show = desktop()?.notifications?.show;
  if (!show) return undefined;
  const { eventId, kind, outcome, agentId, sessionId } = turn;
  const sessionEpoch = Number(getSessionEpoch()) || 0;
  const deviceSn = useConnectionStore.getState().result?.deviceSn;
  if (!tokenStorage.hasSession()) return false;
  try {
    const { t } = await import("#src/i18n/notifications.ts");
    const what = kind === "agent.cron" ? "scheduled" : outcome === "failed" ? "failed" : "done";
    return await show({
      eventId,
      category: "agent",
      kind,
      severity: severities[outcome],
      title: t(`notifications:agent.${what}.title`),
      body: t(`notifications:agent.${what}.body`),
      ...(deviceSn && { target: { type: "agent.session", agentId, sessionId, deviceSn } }),
      preference: { category: "agent", channel: "push", kind },
      sessionEpoch,
    });
  } catch (error) {
    console.warn("[desktop-notifications] native delivery failed:", error);
    return false;
  }
}
