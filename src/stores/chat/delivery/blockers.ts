import { boundedId } from "#shared/chat-protocol.ts";
import { chatFlows } from "../flows.ts";
import { letGoOn } from "../going-on.ts";

/**
 * A turn that somebody else started and that came before a message of this window. Until it ends, the conversation's
 * queue stands still.
 */
type Blocker = { turnId: string; misses: number };

const MOST_BLOCKERS = 64;
/** One list of running turns can be older than the turn. */
const MOST_MISSES = 2;

const blockers = new Map<string, Blocker>();

export const isConcurrentTurnBlocked = (sessionId: string): boolean => blockers.has(sessionId);
export const hasBlockerRoom = (sessionId: string): boolean => blockers.has(sessionId) || blockers.size < MOST_BLOCKERS;
export const blockForTurn = (sessionId: string, turnId: string): void =>
  void blockers.set(sessionId, { turnId, misses: 0 });

/** The turn that held the session has ended. */
export function releaseConcurrentTurnBlocker(sessionId: string, activeTurnId: string, finalText?: string): boolean {
  if (!boundedId(activeTurnId) || blockers.get(sessionId)?.turnId !== activeTurnId) return false;
  clearConcurrentTurnBlocker(sessionId);
  chatFlows.flushCronAfterWinnerTurn(sessionId, activeTurnId, finalText);
  return true;
}

/** The device says that nothing runs in the session. */
export function releaseIdleSession(sessionId: string): void {
  const blocker = blockers.get(sessionId);
  if (blocker) releaseConcurrentTurnBlocker(sessionId, blocker.turnId);
}

/** The device lists the turns that run. */
export function releaseAbsentConcurrentTurnBlockers(
  activeTurnIds: ReadonlySet<string>,
): { sessionId: string; turnId: string }[] {
  const released: { sessionId: string; turnId: string }[] = [];
  for (const [sessionId, { turnId, misses }] of blockers) {
    if (activeTurnIds.has(turnId)) blockers.set(sessionId, { turnId, misses: 0 });
    else if (misses + 1 < MOST_MISSES) blockers.set(sessionId, { turnId, misses: misses + 1 });
    else {
      clearConcurrentTurnBlocker(sessionId);
      released.push({ sessionId, turnId });
    }
  }
  return released;
}

export function clearConcurrentTurnBlocker(sessionId: string): void {
  if (blockers.delete(sessionId)) letGoOn(sessionId);
}
export const clearAllConcurrentTurnBlockers = (): void => blockers.clear();
