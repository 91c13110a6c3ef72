import type { OfficeAgentState } from "../domain/office-agent.ts";

/** What the dock has to know of an agent. */
export interface OfficeActivitySignal {
  agentId: string;
  /** It waits for the user. */
  attention: boolean;
  state: OfficeAgentState;
  unreadCount: number;
}
export interface OfficeActivityDockModel {
  primary: "attention" | "failed" | "unread" | "active" | "idle";
  attentionCount: number;
  failedCount: number;
  unreadCount: number;
  activeCount: number;
  orderedAgentIds: readonly string[];
}

const isActive = ({ attention, state }: OfficeActivitySignal) =>
  !attention && state !== "error" && state !== "idle" && state !== "done";
const hasFailed = ({ attention, state }: OfficeActivitySignal) => !attention && state === "error";

/** Who needs the user comes first, then what has failed, news, and who works. */
const priority = (signal: OfficeActivitySignal): number =>
  signal.attention ? 0 : hasFailed(signal) ? 1 : signal.unreadCount > 0 ? 2 : isActive(signal) ? 3 : 4;

export function buildOfficeActivityDockModel(signals: readonly OfficeActivitySignal[]): OfficeActivityDockModel {
  const count = (is: (signal: OfficeActivitySignal) => boolean) => signals.filter(is).length;
  const counts = {
    attentionCount: count(({ attention }) => attention),
    failedCount: count(hasFailed),
    unreadCount: signals.reduce((sum, { unreadCount }) => sum + Math.max(0, unreadCount), 0),
    activeCount: count(isActive),
  };
  const primary = (["attention", "failed", "unread", "active"] as const).find((name) => counts[`${name}Count`] > 0);
  return {
    primary: primary ?? "idle",
    ...counts,
    orderedAgentIds: signals.toSorted((left, right) => priority(left) - priority(right)).map(({ agentId }) => agentId),
  };
}
