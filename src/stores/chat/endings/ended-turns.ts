import { BoundedMap } from "#shared/bounded-map.ts";
import { ENDED_TURN_MEMORY_MS } from "#shared/chat-protocol.ts";

/** Turns that ended a moment ago, with the time until which that counts. Late frames don't bring them back. */
const recentlyEndedTurns = new BoundedMap<string, number>();

export function rememberEndedTurn(turnId: string): void {
  if (turnId) recentlyEndedTurns.set(turnId, Date.now() + ENDED_TURN_MEMORY_MS);
}

export const isTurnRecentlyEnded = (turnId: string, now = Date.now()): boolean =>
  (recentlyEndedTurns.get(turnId) ?? 0) > now;

export const recentlyEndedTurnIds = (): ReadonlySet<string> =>
  new Set([...recentlyEndedTurns.keys()].filter((turnId) => isTurnRecentlyEnded(turnId)));

/** The turn runs after all, or stood in a transcript that is gone. */
export const forgetRecentlyEndedTurn = (turnId: string): void => void recentlyEndedTurns.delete(turnId);

export const forgetEndedTurns = (): void => recentlyEndedTurns.clear();
