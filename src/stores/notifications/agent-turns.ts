import { desktop } from "#src/utils/desktop.ts";
import { Listeners } from "#shared/listeners.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../connection/index.ts";
import { showDesktopNotificationWithTimeout } from "./show.ts";
import { localDeliveryFingerprint, told } from "./told.ts";

/** What an agent has done while the user may have looked elsewhere. */
export type AgentTurnNotice = {
  /** One event is told once. */
  eventId: string;
  kind: "agent.task.done" | "agent.cron" | "agent.needs_input";
  outcome: "completed" | "failed" | "unknown";
  agentId: string;
  sessionId: string;
  /** By which the cloud's notice of the same event names it: the turn, or the message of a scheduled task. */
  sourceId: string;
  /** What a scheduled task has written, in one line. */
  words?: string;
};

/** Hears of each, also where no host tells of it. */
export const agentTurns = new Listeners<[AgentTurnNotice]>();

const severities = { completed: "result", failed: "critical", unknown: "info" } as const;

/** The event happened before the user's eyes, though they may look elsewhere before the cloud tells of it. */
const isSeen = () => document.visibilityState === "visible" && document.hasFocus();

/** Says whether the system has shown it; nothing where no host tells of anything. */
export async function notifyDesktopAgentTurn(turn: AgentTurnNotice): Promise<boolean | undefined> {
  agentTurns.tell(turn);
  if (!desktop()?.notifications?.show) return undefined;
  const { eventId, kind, outcome, agentId, sessionId, sourceId } = turn;
  const { isOver } = standingNow();
  const fingerprint = localDeliveryFingerprint(kind, sourceId, sessionId);
  if (kind === "agent.needs_input" || !tokenStorage.hasSession() || !fingerprint) return false;
  // An error and an end of the same turn are one event, and so is what the cloud has told already.
  if (told.turn(fingerprint)) return false;
  told.setTurn(fingerprint, "pending");
  const wasSeen = isSeen();
  const deviceSn = useConnectionStore.getState().result?.deviceSn;
  let isShown = false;
  try {
    const { turnCopy } = await import("./turn-copy.ts");
    if (isOver() || !tokenStorage.hasSession()) return false;
    isShown = await showDesktopNotificationWithTimeout({
      eventId,
      category: "agent",
      kind,
      severity: severities[outcome],
      ...turnCopy(turn),
      ...(deviceSn && {
        target: {
          type: "agent.session",
          agentId,
          sessionId,
          deviceSn,
          // A scheduled task is known by its message, not by a turn.
          ...(kind === "agent.task.done" && { turnId: sourceId }),
        },
      }),
      preference: { category: "agent", channel: "push", kind },
    });
    return isShown;
  } catch (error) {
    console.warn("[desktop-notifications] a notice couldn't be made:", error);
    return false;
  } finally {
    // What nobody has heard of is told by the cloud's notice of it.
    if (!isOver()) told.setTurn(fingerprint, isShown || wasSeen ? "told" : undefined);
  }
}
