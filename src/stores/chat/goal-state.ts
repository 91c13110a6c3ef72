import { create } from "zustand";
import { boundedId } from "#shared/chat-protocol.ts";
import { filledText, finite, mapped, optional, type ReadBy, record } from "#shared/readers.ts";

const positive = mapped(finite, (value) => (Number.isSafeInteger(value) && value > 0 ? value : undefined));
const prose = filledText(16_384);

/** A goal that an agent pursues over several turns, as the device tells of it. Its state may be a word from later on. */
const normalizeGoalStatusData = record({
  goal_id: boundedId,
  state: filledText(64),
  session_id: boundedId,
  agent_id: optional(boundedId),
  round: optional(positive),
  max_rounds: optional(positive),
  goal_text: optional(prose),
  summary: optional(prose),
  turn_id: optional(boundedId),
  updated_at: optional(finite),
});
export type GoalState = ReadBy<typeof normalizeGoalStatusData>;

type GoalStateStore = {
  goalBySession: ReadonlyMap<string, GoalState>;
  /** What isn't a goal changes nothing. */
  applyGoalStatus: (data: unknown) => void;
  clearSession: (sessionId: string) => void;
  reset: () => void;
};

export const useGoalStateStore = create<GoalStateStore>((set) => ({
  goalBySession: new Map(),
  applyGoalStatus: (data) => {
    const goal = normalizeGoalStatusData(data);
    if (goal) set(({ goalBySession }) => ({ goalBySession: new Map(goalBySession).set(goal.session_id, goal) }));
  },
  clearSession: (sessionId) =>
    set(({ goalBySession }) => {
      const left = new Map(goalBySession);
      return left.delete(sessionId) ? { goalBySession: left } : {};
    }),
  reset: () => set({ goalBySession: new Map() }),
}));
