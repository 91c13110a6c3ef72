import { BoundedMap } from "#shared/bounded-map.ts";
import { Listeners } from "#src/utils/listeners.ts";

/** How long a turn may take to end after Stop. */
const BAILOUT_MS = 10_000;
const MOST_CANCELLING = 64;

type Bailout = ReturnType<typeof setTimeout> | undefined;

const changes = new Listeners<[]>();
/** Turns for which Stop was pressed, each with the timer that ends it here if the device doesn't. */
const cancelling = new BoundedMap<string, Bailout>(MOST_CANCELLING, clearTimeout);

export const isTurnCancelling = (turnId: string): boolean => cancelling.has(turnId);
export const subscribeTurnCancelling = (listener: () => void): (() => void) => changes.add(listener);

/** Stop was pressed. `onBailout` runs when the turn doesn't end in time. */
export function markTurnCancelling(turnId: string, onBailout?: () => void): void {
  if (!turnId) return;
  const isNew = !cancelling.has(turnId);
  clearTimeout(cancelling.get(turnId));
  cancelling.set(turnId, onBailout && setTimeout(onBailout, BAILOUT_MS));
  if (isNew) changes.tell();
}

export function clearTurnCancelling(turnId: string): void {
  clearTimeout(cancelling.get(turnId));
  if (cancelling.delete(turnId)) changes.tell();
}

export function clearAllTurnCancelling(): void {
  for (const bailout of cancelling.values()) clearTimeout(bailout);
  if (cancelling.size === 0) return;
  cancelling.clear();
  changes.tell();
}
