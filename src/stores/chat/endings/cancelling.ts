import { BoundedMap } from "#shared/bounded-map.ts";
import { Listeners } from "#src/utils/listeners.ts";

/** How long a turn may take to end after Stop. */
const BAILOUT_MS = 10_000;
/** A device that hears it ends the turn within a moment. */
const SILENCE_MS = 2000;
const MOST_CANCELLING = 64;

type Timers = (ReturnType<typeof setTimeout> | undefined)[];
const stopTimers = (timers: Timers = []) => timers.forEach(clearTimeout);

const changes = new Listeners<[]>();
/** Turns for which Stop was pressed, each with what happens if the device doesn't end it. */
const cancelling = new BoundedMap<string, Timers>(MOST_CANCELLING, stopTimers);

/** Turns that have ended here after Stop, although the device never said so. */
const unheard = new BoundedMap<string, true>(MOST_CANCELLING);
export const noteUnheardStop = (turnId: string): void => void unheard.set(turnId, true);
/** True once, for whoever finds the device still at it and asks again. */
export const takeUnheardStop = (turnId: string): boolean => unheard.delete(turnId);

export const isTurnCancelling = (turnId: string): boolean => cancelling.has(turnId);
export const subscribeTurnCancelling = (listener: () => void): (() => void) => changes.add(listener);

/** Stop was pressed. `onSilence` runs when the device seems not to have heard it, `onBailout` to end the turn here. */
export function markTurnCancelling(turnId: string, onBailout?: () => void, onSilence?: () => void): void {
  if (!turnId) return;
  const isNew = !cancelling.has(turnId);
  stopTimers(cancelling.get(turnId));
  cancelling.set(turnId, [
    onSilence && setTimeout(onSilence, SILENCE_MS),
    onBailout && setTimeout(onBailout, BAILOUT_MS),
  ]);
  if (isNew) changes.tell();
}

export function clearTurnCancelling(turnId: string): void {
  stopTimers(cancelling.get(turnId));
  if (cancelling.delete(turnId)) changes.tell();
}

export function clearAllTurnCancelling(): void {
  unheard.clear();
  for (const timers of cancelling.values()) stopTimers(timers);
  if (cancelling.size === 0) return;
  cancelling.clear();
  changes.tell();
}
