import { create } from "zustand";

/** A goal that an agent pursues over several turns, as the device tells of it. */
export type GoalState = {
  goal_id: string;
  state: string;
  session_id: string;
  agent_id?: string;
  round?: number;
  max_rounds?: number;
  goal_text?: string;
  summary?: string;
  turn_id?: string;
  updated_at?: number;
};

export const useGoalStateStore = create<{ goalBySession: ReadonlyMap<string, GoalState>; reset: () => void }>(
  (set) => ({
    goalBySession: new Map(),
    reset: () => set({ goalBySession: new Map() }),
  }),
);
