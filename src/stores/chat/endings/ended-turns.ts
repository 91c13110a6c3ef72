import { ENDED_TURN_MEMORY_MS } from "#shared/chat-protocol.ts";
import { noteTurn, turnRecord, turnRecords } from "../turn-record.ts";

export const rememberEndedTurn = (turnId: string): void =>
  noteTurn(turnId, { endedUntil: Date.now() + ENDED_TURN_MEMORY_MS });

/** Whether the turn ended a moment ago. Late frames don't bring it back. */
export const isTurnRecentlyEnded = (turnId: string, now = Date.now()): boolean =>
  (turnRecord(turnId).endedUntil ?? 0) > now;

export const recentlyEndedTurnIds = (): ReadonlySet<string> =>
  new Set([...turnRecords().keys()].filter((turnId) => isTurnRecentlyEnded(turnId)));
