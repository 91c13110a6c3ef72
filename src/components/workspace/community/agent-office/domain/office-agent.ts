import type { OfficePersonality } from "./personalities.ts";

export type OfficeAgentState = "idle" | "thinking" | "tool" | "replying" | "clarify" | "error" | "done";
/** In these an agent gets on by itself. */
export const statesAtWork: ReadonlySet<OfficeAgentState> = new Set(["thinking", "tool", "replying"]);

/** An agent as the office shows it. */
export interface OfficeAgent {
  id: string;
  name: string;
  avatar: string;
  accent: string;
  characterProfileId: string;
  /** Which workstation is its own. None when all are taken. */
  deskIndex?: number;
  state: OfficeAgentState;
  toolName?: string;
  personality?: OfficePersonality;
}
export interface OfficeAgentStateRecord {
  state: OfficeAgentState;
  toolName?: string;
}

// From what waits for the user to what shows the least.
const priorities: readonly OfficeAgentState[] = ["clarify", "error", "tool", "replying", "thinking", "done", "idle"];
export const selectHigherPriorityPhase = (
  left: OfficeAgentStateRecord,
  right: OfficeAgentStateRecord,
): OfficeAgentStateRecord => (priorities.indexOf(right.state) < priorities.indexOf(left.state) ? right : left);

const statesByPhase: Readonly<Record<string, OfficeAgentState>> = {
  replying: "replying",
  clarify: "clarify",
  error: "error",
  compressing: "thinking",
  thinking: "thinking",
};
/** What a running turn looks like. Phases that nobody knows leave the figure alone. */
export function normalizeTurnPhase(
  phase: { phase: string; toolName?: string } | undefined,
): OfficeAgentStateRecord | undefined {
  if (!phase) return { state: "thinking" };
  if (phase.phase === "tool") return { state: "tool", ...(phase.toolName ? { toolName: phase.toolName } : {}) };
  const state = Object.hasOwn(statesByPhase, phase.phase) ? statesByPhase[phase.phase] : undefined;
  return state && { state };
}

export function buildActiveAgentPhases(
  activeSessions: ReadonlyMap<string, unknown>,
  agentBySession: ReadonlyMap<string, string>,
  phaseBySession: ReadonlyMap<string, { phase: string; toolName?: string }>,
): Map<string, OfficeAgentStateRecord> {
  const states = new Map<string, OfficeAgentStateRecord>();
  for (const session of activeSessions.keys()) {
    const agent = agentBySession.get(session);
    const state = normalizeTurnPhase(phaseBySession.get(session));
    if (!agent || !state) continue;
    const known = states.get(agent);
    states.set(agent, known ? selectHigherPriorityPhase(known, state) : state);
  }
  return states;
}
