import { BoundedMap } from "#shared/bounded-map.ts";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";

/** How the observation of a turn ended. */
export type TurnCloseReason = "completed" | "interrupted" | "error" | "stopped";

/** Who sent a message for a purpose of its own follows that one turn. */
export type TurnObserver = {
  onEvent?: (event: ChatEvent) => void;
  onClosed?: (reason: TurnCloseReason) => void;
  /** Aborting it ends the observation. */
  signal?: AbortSignal;
};

type Active = { observer: TurnObserver; listening: Scope };

/** By the id of the user's message, while its turn has no name. */
const pendingTurnObservers = new BoundedMap<string, TurnObserver>(256, (observer) => close(observer, "stopped"));
const activeTurnObservers = new BoundedMap<string, Active>(256, (active) => end(active, "stopped"));
/** The turns that have streamed text to an observer. */
export const observedTurnOutputs = new BoundedMap<string, true>();

/** What an observer does wrong stays with it; the turn goes on. */
function isolated(run: () => void): void {
  try {
    run();
  } catch (error) {
    console.warn("[chat] isolated turn observer event failed:", error);
  }
}

const close = ({ onClosed }: TurnObserver, reason: TurnCloseReason) => isolated(() => onClosed?.(reason));

function end({ observer, listening }: Active, reason: TurnCloseReason): void {
  listening.end();
  close(observer, reason);
}

/** False when there is nobody to tell, or the observer has already lost interest. */
function isInterested(observer: TurnObserver): boolean {
  if (!observer.onEvent && !observer.onClosed) return false;
  if (observer.signal?.aborted) close(observer, "stopped");
  return !observer.signal?.aborted;
}

export function registerPendingTurnObserver(userMessageId: string, observer: TurnObserver | undefined): void {
  if (!userMessageId || !observer || !isInterested(observer)) return;
  closePendingTurnObserver(userMessageId, "stopped");
  pendingTurnObservers.set(userMessageId, observer);
}

export function closePendingTurnObserver(userMessageId: string, reason: TurnCloseReason): void {
  const observer = takePendingTurnObserver(userMessageId);
  if (observer) close(observer, reason);
}

/** For the moment at which the turn of the message gets its name. */
export function takePendingTurnObserver(userMessageId: string): TurnObserver | undefined {
  const observer = pendingTurnObservers.get(userMessageId);
  pendingTurnObservers.delete(userMessageId);
  return observer;
}

export function attachTurnObserver(turnId: string, observer: TurnObserver | undefined): void {
  if (!turnId || !observer || !isInterested(observer)) return;
  detachActiveTurnObserver(turnId, "stopped");
  const listening = new Scope();
  const stop = () => detachActiveTurnObserver(turnId, "stopped");
  if (observer.signal) listen(listening, observer.signal, "abort", stop);
  activeTurnObservers.set(turnId, { observer, listening });
}

export function detachActiveTurnObserver(turnId: string, reason: TurnCloseReason): void {
  const observer = takeActiveTurnObserver(turnId);
  if (observer) close(observer, reason);
}

/** For a message whose turn doesn't come: it goes on as another one, and whoever follows it with it. */
export function takeActiveTurnObserver(turnId: string): TurnObserver | undefined {
  const active = activeTurnObservers.get(turnId);
  activeTurnObservers.delete(turnId);
  active?.listening.end();
  return active?.observer;
}

export function notifyTurnObserver(event: ChatEvent): void {
  const turnId = event.turn_id;
  const observer = turnId && activeTurnObservers.get(turnId)?.observer;
  if (!observer) return;
  if (event.type === "text.delta") markTurnObservedOutput(turnId);
  isolated(() => observer.onEvent?.(event));
  if (event.type === "error") detachActiveTurnObserver(turnId, "error");
  if (event.type !== "turn.end") return;
  const { reason } = event.data;
  const closing = reason === "interrupt" ? "interrupted" : reason === "error" ? "error" : "completed";
  detachActiveTurnObserver(turnId, closing);
}

export function markTurnObservedOutput(turnId: string): void {
  if (turnId) observedTurnOutputs.set(turnId, true);
}

export function clearAllTurnObservers(): void {
  const waiting = [...pendingTurnObservers.keys()];
  const active = [...activeTurnObservers.keys()];
  for (const userMessageId of waiting) closePendingTurnObserver(userMessageId, "stopped");
  for (const turnId of active) detachActiveTurnObserver(turnId, "stopped");
}
