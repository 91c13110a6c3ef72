import type { ChatEvent } from "#shared/chat-protocol.ts";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { PENDING_TURN_PREFIX } from "#src/utils/chat/turn-intent.ts";
import { noteTurn, type TurnCloseReason, type TurnObserver, turnRecord } from "./turn-record.ts";

export type { TurnCloseReason, TurnObserver } from "./turn-record.ts";

/** What an observer does wrong stays with it; the turn goes on. */
function isolated(run: () => void): void {
  try {
    run();
  } catch (error) {
    console.warn("[chat] isolated turn observer event failed:", error);
  }
}

const close = ({ onClosed }: TurnObserver, reason: TurnCloseReason) => isolated(() => onClosed?.(reason));

/** False when there is nobody to tell, or the observer has already lost interest. */
function isInterested(observer: TurnObserver): boolean {
  if (!observer.onEvent && !observer.onClosed) return false;
  if (observer.signal?.aborted) close(observer, "stopped");
  return !observer.signal?.aborted;
}

export function attachTurnObserver(turnId: string, observer: TurnObserver | undefined): void {
  if (!turnId || !observer || !isInterested(observer)) return;
  detachTurnObserver(turnId, "stopped");
  const listening = new Scope();
  if (observer.signal) listen(listening, observer.signal, "abort", () => detachTurnObserver(turnId, "stopped"));
  const closeIt = (reason: TurnCloseReason) => {
    listening.end();
    close(observer, reason);
  };
  noteTurn(turnId, { observation: { observer, listening, close: closeIt } });
}

export function detachTurnObserver(turnId: string, reason: TurnCloseReason): void {
  const { observation } = turnRecord(turnId);
  noteTurn(turnId, { observation: undefined });
  observation?.close(reason);
}

/** For a turn that goes on as another one, or by another name, and whoever follows it with it. */
export function takeTurnObserver(turnId: string): TurnObserver | undefined {
  const { observation } = turnRecord(turnId);
  noteTurn(turnId, { observation: undefined });
  observation?.listening.end();
  return observation?.observer;
}

/** The same for a message whose turn has no name yet. */
export const registerPendingTurnObserver = (userMessageId: string, observer: TurnObserver | undefined): void =>
  attachTurnObserver(PENDING_TURN_PREFIX + userMessageId, observer);
export const closePendingTurnObserver = (userMessageId: string, reason: TurnCloseReason): void =>
  detachTurnObserver(PENDING_TURN_PREFIX + userMessageId, reason);

export function notifyTurnObserver(event: ChatEvent): void {
  const turnId = event.turn_id;
  const observer = turnId && turnRecord(turnId).observation?.observer;
  if (!observer) return;
  isolated(() => observer.onEvent?.(event));
  if (event.type === "error") detachTurnObserver(turnId, "error");
  if (event.type !== "turn.end") return;
  const { reason } = event.data;
  const closing = reason === "interrupt" ? "interrupted" : reason === "error" ? "error" : "completed";
  detachTurnObserver(turnId, closing);
}
