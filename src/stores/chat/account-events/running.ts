import { useTurnStateStore } from "../turn-state.ts";
import { isTurnRecentlyEndedByAnyClient } from "./scope.ts";

type Snapshot = { at: number; turnIds: ReadonlySet<string> };
const NOTHING: Snapshot = { at: -Infinity, turnIds: new Set() };

/** What the last list of running turns said. Frames that were on their way before it don't undo it. */
let snapshot = NOTHING;
export const rememberSnapshot = (next: Snapshot): void => void (snapshot = next);
export const forgetSnapshot = (): void => rememberSnapshot(NOTHING);

type RunningTurn = {
  sessionId: string;
  turnId: string;
  agentId: string | undefined;
  /** When the device has said so. */
  ts: number | undefined;
  startedAt?: number | undefined;
};

/** The account runs this turn, whichever socket has told of it. False when that is old news, or can't be kept. */
export function noteRunningTurn({ sessionId, turnId, agentId, ts, startedAt = ts }: RunningTurn): boolean {
  const isOld = (ts ?? Infinity) < snapshot.at && !snapshot.turnIds.has(turnId);
  if (isOld || isTurnRecentlyEndedByAnyClient(turnId)) return false;
  const turn = { session_id: sessionId, turn_id: turnId, agent_id: agentId };
  return useTurnStateStore.getState().applyTurnStart({ ...turn, started_at: startedAt, last_activity_at: ts });
}
