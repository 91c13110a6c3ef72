import { Scope } from "#shared/scope.ts";
import { Listeners } from "#shared/listeners.ts";
import { noteTurn, turnRecord, turnRecords } from "../turn-record.ts";

/** How long a turn may take to end after Stop. */
const BAILOUT_MS = 10_000;
/** A device that hears it ends the turn within a moment. */
const SILENCE_MS = 2000;

const changes = new Listeners();

/** Turns that have ended here after Stop, although the device never said so. */
export const noteUnheardStop = (turnId: string): void => noteTurn(turnId, { isStopUnheard: true });
/** True once, for whoever finds the device still at it and asks again. */
export function takeUnheardStop(turnId: string): boolean {
  const { isStopUnheard = false } = turnRecord(turnId);
  if (isStopUnheard) noteTurn(turnId, { isStopUnheard: undefined });
  return isStopUnheard;
}

/** Whether Stop was pressed for a turn that still runs. */
export const isTurnCancelling = (turnId: string): boolean => turnRecord(turnId).stopping !== undefined;
export const subscribeTurnCancelling = (listener: () => void): (() => void) => changes.add(listener);

/** Stop was pressed. `onSilence` runs when the device seems not to have heard it, `onBailout` to end the turn here. */
export function markTurnCancelling(turnId: string, onBailout?: () => void, onSilence?: () => void): void {
  if (!turnId) return;
  const { stopping: before } = turnRecord(turnId);
  before?.end();
  const stopping = new Scope();
  const after = (ms: number, run: (() => void) | undefined) => {
    const timer = run && setTimeout(run, ms);
    stopping.add(() => clearTimeout(timer));
  };
  after(SILENCE_MS, onSilence);
  after(BAILOUT_MS, onBailout);
  noteTurn(turnId, { stopping });
  if (!before) changes.tell();
}

export function clearTurnCancelling(turnId: string): void {
  const { stopping } = turnRecord(turnId);
  if (!stopping) return;
  noteTurn(turnId, { stopping: undefined });
  stopping.end();
  changes.tell();
}

export const clearAllTurnCancelling = (): void => [...turnRecords().keys()].forEach(clearTurnCancelling);
