import { BoundedMap } from "#shared/bounded-map.ts";
import { boundedId } from "#shared/chat-protocol.ts";
import { chatFlows } from "../flows.ts";
import { rememberKeptReclaimedTurn, settleKeptReclaimedTurn } from "../history/reclaimed-turns.ts";
import { failedQueuePatch } from "../queue/waiting.ts";
import { useChatStore } from "../store.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { noteTurn, turnRecord } from "../turn-record.ts";
import { getTurnIdForConv, isPendingTurn, messagesPatch } from "../turns.ts";
import { endTurn } from "./end-turn.ts";
import { isTurnRecentlyEnded } from "./ended-turns.ts";

/** A turn of which nothing has been heard for so long doesn't hold its conversation any more. */
const LONGEST_SILENCE_MS = 900_000;

const resumedAt = new BoundedMap<string, number>();

/** The turn has shown a sign of life, `ageMs` after its beginning. */
export function markTurnActivity(turnId: string, now = Date.now(), ageMs = 0): void {
  if (!turnId || isTurnRecentlyEnded(turnId, now)) return;
  const begun = performance.now() - ageMs;
  noteTurn(turnId, { heardAt: now, begunAt: Math.min(turnRecord(turnId).begunAt ?? begun, begun) });
}

export const lastTurnActivity = (turnId: string): number | undefined => turnRecord(turnId).heardAt;

/** The conversation's turn was asked for again, so its silence counts from now. */
export function markSessionResumed(convId: string, now = Date.now()): void {
  if (boundedId(convId)) resumedAt.set(convId, now);
}

function silenceOf(convId: string, turnId: string, heardAt: number, now: number): number {
  const last = Math.max(heardAt, resumedAt.get(convId) ?? 0);
  if (last <= now) return now - last;
  // Noted before the clock was set back, it would keep the turn for as long as that: the silence counts from now.
  noteTurn(turnId, { heardAt: now });
  resumedAt.delete(convId);
  return 0;
}

/** Lets go of a turn that has been silent for too long, unless it waits for the user. Says whether it did. */
export function reclaimStaleTurnIfTimedOut(convId: string, now = Date.now()): boolean {
  const turnId = getTurnIdForConv(convId);
  const activity = turnRecord(turnId).heardAt;
  if (turnId === null || activity === undefined || isPendingTurn(turnId) || waitsForUser(convId, turnId)) return false;
  const silentMs = silenceOf(convId, turnId, activity, now);
  if (silentMs < LONGEST_SILENCE_MS || !reclaimStaleTurnForConv(convId)) return false;
  console.warn("[chat] reclaimed stale turn lock after silence", convId, turnId, silentMs);
  return true;
}

export const waitsForUser = (convId: string, turnId: string): boolean =>
  (useChatStore.getState().messagesByConv[convId] ?? []).some(
    (message) =>
      message.role === "agent" &&
      message.turnId === turnId &&
      !isTerminal(message) &&
      (message.awaitingClarify ?? message.awaitingApproval ?? message.awaitingQuestionItemId) !== undefined,
  );

/** Frees the conversation of its turn. What the turn has said stays; what waited behind it is the user's to send. */
export function reclaimStaleTurnForConv(convId: string): boolean {
  const turnId = getTurnIdForConv(convId);
  if (turnId === null) return false;
  chatFlows.flushStreamBuffersNow();
  rememberKeptReclaimedTurn(convId, turnId, lastTurnActivity(turnId));
  useChatStore.setState((state) => {
    const failed = { ...state, ...failedQueuePatch(state, convId) };
    return {
      ...failed,
      ...messagesPatch(failed, convId, (messages) => settleKeptReclaimedTurn(convId, turnId, messages)),
    };
  });
  endTurn(convId, turnId, "completed");
  return true;
}

export const forgetResumedSessions = (): void => resumedAt.clear();
