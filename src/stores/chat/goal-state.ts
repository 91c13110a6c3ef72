import { create } from "zustand";
import { boundedId } from "#shared/chat-protocol.ts";
import { dictionary, filledText, finite, mapped, optional, type ReadBy, record } from "#shared/readers.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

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

const KEY = STORAGE_KEYS.pausedGoals;
const MOST_KEPT = 64;
const stored = dictionary(normalizeGoalStatusData, MOST_KEPT);
const readPaused = () => new Map(Object.entries(stored(readOwnedRecord(KEY)) ?? {}));

/** A device tells of a goal only when that changes. One that waits for the user would be lost with the page. */
function keepPaused(sessionId: string, goal?: GoalState): void {
  const paused = readPaused();
  const wasKept = paused.delete(sessionId);
  if (goal?.state === "paused") paused.set(sessionId, goal);
  else if (!wasKept) return;
  try {
    writeOwnedRecord(KEY, Object.fromEntries([...paused].slice(-MOST_KEPT)));
  } catch (error) {
    console.warn("[chat] this computer has no room to remember a paused goal:", error);
  }
}

type GoalStateStore = {
  goalBySession: ReadonlyMap<string, GoalState>;
  /** What isn't a goal changes nothing. */
  applyGoalStatus: (data: unknown) => void;
  /** Brings back what an earlier page knew of the session's goal. */
  recall: (sessionId: string) => void;
  clearSession: (sessionId: string) => void;
  reset: () => void;
};

export const useGoalStateStore = create<GoalStateStore>((set, get) => {
  const show = (goal: GoalState) =>
    set(({ goalBySession }) => ({ goalBySession: new Map(goalBySession).set(goal.session_id, goal) }));
  return {
    goalBySession: new Map(),
    applyGoalStatus: (data) => {
      const goal = normalizeGoalStatusData(data);
      if (!goal) return;
      keepPaused(goal.session_id, goal);
      show(goal);
    },
    recall: (sessionId) => {
      const paused = get().goalBySession.has(sessionId) ? undefined : readPaused().get(sessionId);
      if (paused) show(paused);
    },
    clearSession: (sessionId) => {
      keepPaused(sessionId);
      const left = new Map(get().goalBySession);
      if (left.delete(sessionId)) set({ goalBySession: left });
    },
    reset: () => set({ goalBySession: new Map() }),
  };
});
