import type { NetworkChange } from "#src/services/page/network-monitor.ts";
import { assertEndpointIdentity } from "#src/utils/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { automaticAttempts } from "./automatic-attempts.ts";
import { consumeAutoReconnectAttempt, requestDestructiveReconnect } from "./destructive-reconnect.ts";
import { ensureConnectionRecovery } from "./recovery.ts";
import { type ConnectionResult, isConnecting } from "./state.ts";
import { useConnectionStore } from "./store.ts";

const PROBE_MS = 1500;
/** A device that doesn't answer at once may only be slow. */
const SLOW_PROBE_MS = 5000;

let isLooking = false;

/** Looks whether the connection survived a change of the network. The application's host does that by itself. */
export async function handleConnectionNetworkChange(reason: NetworkChange = "net-change"): Promise<void> {
  if (desktop() || isLooking) return;
  isLooking = true;
  try {
    const { result } = useConnectionStore.getState();
    if (!result) connectAgain(reason);
    else if (
      !(await isAlive(result, reason, PROBE_MS)) &&
      !(await isAlive(result, reason, SLOW_PROBE_MS)) &&
      useConnectionStore.getState().result === result
    )
      requestDestructiveReconnect(reason);
  } finally {
    isLooking = false;
    ensureConnectionRecovery();
  }
}

function connectAgain(reason: NetworkChange): void {
  const { phase, targetSn, reconnect } = useConnectionStore.getState();
  if (reason === "offline" || !targetSn || isConnecting(phase)) return;
  automaticAttempts.rearm();
  if (!consumeAutoReconnectAttempt(reason)) return;
  console.info(`[connection] no live connection on ${reason} → (re)connect ${targetSn}`);
  void reconnect({ automatic: true });
}

async function isAlive(
  { client, deviceSn }: ConnectionResult,
  reason: NetworkChange,
  timeoutMs: number,
): Promise<boolean> {
  if (!(await client.checkHealth({ timeoutMs }))) return false;
  return assertEndpointIdentity(client, deviceSn, `net ${reason}`, { timeoutMs }).then(
    () => true,
    () => false,
  );
}
