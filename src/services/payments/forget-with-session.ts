import { subscribeRegion, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

/** With this begins whatever the storage of a window holds of purchases. */
export const PURCHASE_KEYS = "tolv-checkout:";

function forgetAll(): void {
  try {
    for (const key of Object.keys(sessionStorage)) if (key.startsWith(PURCHASE_KEYS)) sessionStorage.removeItem(key);
  } catch {}
}

/** Purchases belong to one session in one region, and go with it, wherever it ends. */
export function forgetPurchasesWithSession(): () => void {
  const ends = [subscribeSessionEpochBoundary(forgetAll), subscribeRegion(forgetAll)];
  return () => ends.forEach((end) => end());
}
