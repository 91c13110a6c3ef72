import { t } from "#src/i18n/index.ts";
import { busySources } from "#src/utils/busy-sources.ts";
import { automaticAttempts } from "./automatic-attempts.ts";
import { disconnected } from "./state.ts";
import { useConnectionStore } from "./store.ts";

/** Work may hold up a reconnect this long; then the connection is dead beyond doubt. */
const DEFER_TTL_MS = 2 * 60_000;
const RECONNECT_COOLDOWN_MS = 10_000;

let deferredAt: number | undefined;

/** What runs on the device for the user, and would be torn off. */
export const isBusyNow = (): boolean => busySources.anyBusy("turns", "sendQueue", "transfers");

const isChatAlive = () => useConnectionStore.getState().socketStatus === "connected";

/** False when the page has tried often enough by itself; from then on the user has to wish for it. */
export function consumeAutoReconnectAttempt(reason: string): boolean {
  if (automaticAttempts.take()) return true;
  const { count } = automaticAttempts;
  deferredAt = undefined;
  const { targetSn } = useConnectionStore.getState();
  const error = t("device:conn.autoReconnectStopped", { count });
  useConnectionStore.setState({ ...disconnected, targetSn, phase: "failed", error });
  console.warn(`[connection] auto reconnect stopped after ${count} attempts (${reason})`);
  return false;
}

/** The only way in which a connection that seems dead is torn down by itself: not while it still serves the user. */
export function requestDestructiveReconnect(reason: string): void {
  const now = performance.now();
  const isOverdue = deferredAt !== undefined && now - deferredAt >= DEFER_TTL_MS;
  if (isBusyNow() && isChatAlive() && !isOverdue) {
    if (deferredAt === undefined)
      console.info(`[connection] defer destructive reconnect (${reason}): busy & channel alive`);
    deferredAt ??= now;
    return;
  }
  if (now - automaticAttempts.reconnectedAt < RECONNECT_COOLDOWN_MS || !consumeAutoReconnectAttempt(reason)) return;
  deferredAt = undefined;
  console.warn(`[connection] destructive reconnect (${reason})`);
  void useConnectionStore.getState().reconnect({ automatic: true });
}

/** The device is healthy after all. A reconnect that had to wait is needed only if the chat hasn't come back. */
export function reconsiderDeferredReconnect(): void {
  if (deferredAt === undefined) return;
  if (isChatAlive()) deferredAt = undefined;
  else requestDestructiveReconnect("deferred-rearm");
}

export const forgetDeferredReconnect = (): void => void (deferredAt = undefined);
