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
/** `isRecalled`: only an earlier page has heard of it, and it may be over since. */
export type GoalState = ReadBy<typeof normalizeGoalStatusData> & { isRecalled?: true };

const KEY = STORAGE_KEYS.openGoals;
const MOST_KEPT = 16;
const stored = dictionary(normalizeGoalStatusData, MOST_KEPT);
const readOpen = () => new Map(Object.entries(stored(readOwnedRecord(KEY)) ?? {}));

const isOpen = ({ state }: GoalState) => state === "running" || state === "paused";

/** A device tells of a goal only when that changes, so the next page would know nothing of it. */
function keepOpen(sessionId: string, goal?: GoalState): void {
  const open = readOpen();
  const wasKept = open.delete(sessionId);
  if (goal && isOpen(goal)) open.set(sessionId, goal);
  else if (!wasKept) return;
  writeOwnedRecord(KEY, Object.fromEntries([...open].slice(-MOST_KEPT)));
}

type GoalStateStore = {
  goalBySession: ReadonlyMap<string, GoalState>;
  /** What isn't a goal changes nothing. */
  applyGoalStatus: (data: unknown) => void;
  /** Brings back what an earlier page knew of the session's goal, unless that may be over since. */
  recall: (sessionId: string, runningTurnId: string | undefined) => void;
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
      keepOpen(goal.session_id, goal);
      show(goal);
    },
    recall: (sessionId, runningTurnId) => {
      const kept = get().goalBySession.has(sessionId) ? undefined : readOpen().get(sessionId);
      if (kept && (kept.state === "paused" || (runningTurnId && kept.turn_id === runningTurnId)))
        show({ ...kept, isRecalled: true });
    },
    clearSession: (sessionId) => {
      keepOpen(sessionId);
      const left = new Map(get().goalBySession);
      if (left.delete(sessionId)) set({ goalBySession: left });
    },
    reset: () => set({ goalBySession: new Map() }),
  };
});
