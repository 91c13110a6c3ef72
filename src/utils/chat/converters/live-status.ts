import { t } from "#src/i18n/chat.ts";
import type { AppActivity, Message } from "../timeline/records.ts";
import { sessionAttention } from "./session-attention.ts";

export type SessionLiveStatus = {
  working: boolean;
  phaseText?: string;
  /** Says why a session that isn't working needs attention. */
  statusLabel?: string;
  statusTone?: "error" | "muted";
};
export type PhaseInfo = { phase: string; toolName?: string | undefined };

const working = (phaseText: string): SessionLiveStatus => ({ working: true, phaseText });
const callingTool = (name: string | undefined) =>
  working(t("chat:status.callingTool", { name: name || t("chat:tools.fallback") }));

export function liveStatusFromPhase(info: PhaseInfo | null | undefined): SessionLiveStatus | undefined {
  switch (info?.phase) {
    case undefined:
    case "done":
    case "error":
      return undefined;
    case "tool":
      return callingTool(info?.toolName);
    case "replying":
      return working(t("chat:status.replying"));
    case "compressing":
      return working(t("chat:turnStatus.compactingContext"));
    case "clarify":
      return working(t("chat:session.asks"));
    default:
      return working(t("chat:status.thinking"));
  }
}

export function deriveSessionLiveStatus(
  messages: readonly Message[] | undefined,
  phaseInfo: PhaseInfo | null | undefined,
  localTurnActive = false,
): SessionLiveStatus {
  const ofPhase = liveStatusFromPhase(phaseInfo);
  if (ofPhase) return ofPhase;

  const host = messages?.findLast(
    ({ role, aborted, agentStatus }) =>
      role === "agent" && !aborted && (agentStatus === "thinking" || agentStatus === "streaming"),
  );
  if (host?.awaitingApproval ?? host?.awaitingClarify) return working(t("chat:session.asks"));
  if (host?.agentStatus === "thinking" || (!host && localTurnActive)) return working(t("chat:status.thinking"));
  if (host) {
    const row = lastRow(host);
    return row?.kind === "tool" && row.tool.status === "running"
      ? callingTool(row.tool.name)
      : working(t("chat:status.replying"));
  }

  const attention = sessionAttention(messages);
  if (!attention) return { working: false };
  const statusTone = attention === "aborted" ? "muted" : "error";
  return { working: false, statusLabel: t(`chat:status.${attention}`), statusTone };
}

/** Rows stand in order of arrival; their index says their place in the turn. */
function lastRow(host: Message): AppActivity | undefined {
  let last: AppActivity | undefined;
  for (const row of host.activities ?? []) {
    if (!last || (row.index ?? Infinity) >= (last.index ?? Infinity)) last = row;
  }
  return last;
}
