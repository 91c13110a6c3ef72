import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { unheardRequests } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { isOnline } from "#src/utils/is-online.ts";
import { subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { answersAgain } from "./answers-again.ts";
import { automaticAttempts } from "./automatic-attempts.ts";
import { hearContractVersion } from "./contract-recheck.ts";
import { forgetDeferredReconnect } from "./destructive-reconnect.ts";
import { awaitServices, isKnownHealthy, startHealthPoll, stopHealthPoll } from "./health-poll.ts";
import { applyPendingDesktopRoute, followHostRoutes, hostHasRoute } from "./host-routes.ts";
import { rememberSelfReportedLanIp } from "./own-address.ts";
import { type ConnectionState, isConnecting } from "./state.ts";
import { useConnectionStore } from "./store.ts";

const BACKOFF_MS = [2000, 5000, 10_000, 30_000, 60_000];

let running: Scope | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let pausedFor: string | undefined;

/**
 * A device is wanted and isn't connected. In the application the host looks for the way; the page only has to try
 * again when there is one and the device didn't let it in.
 */
function isNeeded(): boolean {
  const { targetSn, phase } = useConnectionStore.getState();
  return targetSn !== null && phase === "failed" && (!desktop() || hostHasRoute());
}

function pauseReason(): string | undefined {
  if (!tokenStorage.hasSession()) return "signed out";
  if (!isOnline()) return "offline";
  return document.visibilityState === "hidden" ? "in the background" : undefined;
}

/** May be called at any time and as often as you like. */
export function ensureConnectionRecovery(): void {
  if (!running) return;
  applyPendingDesktopRoute();
  const needed = isNeeded();
  const pause = needed ? pauseReason() : undefined;
  if (pause && pause !== pausedFor) console.info(`[connection] recovery loop paused: ${pause}`);
  pausedFor = pause;
  if (!needed || pause) {
    clearTimeout(timer);
    timer = undefined;
    if (useConnectionStore.getState().phase === "connected") automaticAttempts.inVain = 0;
  } else if (timer === undefined) {
    const { inVain } = automaticAttempts;
    const delay = BACKOFF_MS[inVain] ?? 60_000;
    console.info(`[connection] recovery loop scheduled in ${delay}ms (backoff #${inVain})`);
    timer = setTimeout(tick, delay);
    if (!desktop()) void beReadyFor(timer);
  }
}

/** The waits get long, but the device may be back any moment. */
async function beReadyFor(own: typeof timer): Promise<void> {
  const { targetSn } = useConnectionStore.getState();
  if (!(await answersAgain(targetSn ?? "", () => timer === own))) return;
  clearTimeout(own);
  tick();
}

function tick(): void {
  timer = undefined;
  if (isNeeded() && !pauseReason()) {
    const { inVain } = automaticAttempts;
    const { targetSn, reconnect } = useConnectionStore.getState();
    console.info(`[connection] recovery loop (re)connect ${targetSn} (backoff #${inVain})`);
    automaticAttempts.inVain = Math.min(inVain + 1, BACKOFF_MS.length - 1);
    // Its end changes the store, and that leads back here.
    void reconnect({ automatic: true });
  } else ensureConnectionRecovery();
}

/** Keeps the connection alive for as long as the page lives. */
export function startConnectionRecovery(): () => void {
  if (running) return () => {};
  const scope = new Scope();
  running = scope;
  scope.add(() => {
    running = undefined;
    clearTimeout(timer);
    timer = undefined;
    stopHealthPoll();
    forgetDeferredReconnect();
    automaticAttempts.beginAnew();
  });
  scope.add(useConnectionStore.subscribe(changed));
  scope.add(followHostRoutes());
  // The application's host finds out by itself.
  if (!desktop()) scope.add(unheardRequests.add(() => void awaitServices()));
  scope.add(subscribeSessionEpochBoundary(ensureConnectionRecovery));
  listen(scope, window, "online", ensureConnectionRecovery);
  listen(scope, window, "offline", ensureConnectionRecovery);
  listen(scope, document, "visibilitychange", ensureConnectionRecovery);
  return () => scope.end();
}

function changed(now: ConnectionState, before: ConnectionState): void {
  const { phase, result, targetSn, error } = now;
  const client = result?.client;
  if (client !== before.result?.client) {
    if (client) {
      startHealthPoll(client);
      void rememberSelfReportedLanIp(result);
    } else stopHealthPoll();
  }
  if (client && phase === "connected" && before.phase !== phase) hearContractVersion(client);
  if (now.socketStatus === "error" && before.socketStatus !== "error") void awaitServices();
  if (targetSn && (phase !== before.phase || result !== before.result))
    now.pushEvent({ deviceSn: targetSn, at: Date.now(), phase, mode: result?.mode, ...(error && { error }) });
  ensureConnectionRecovery();
}

/** Whether the connection is known to work now. */
function isConfirmedLive(): boolean {
  const { phase, result } = useConnectionStore.getState();
  if (!result) return false;
  return desktop() ? phase === "connected" && hostHasRoute() : isKnownHealthy(result.client);
}

/**
 * For a caller whose request failed for want of a connection. True when the connection is being seen to, and the caller
 * has only to wait for it; false when it may simply ask again.
 */
export function requestConnectionRetry(): boolean {
  const { phase, targetSn, result, reconnect } = useConnectionStore.getState();
  if (isConfirmedLive() || !targetSn) return false;
  // While the host looks for the way, work that has begun waits for it. Connecting anew would end that.
  if (isConnecting(phase) || (desktop() && result && !hostHasRoute())) return true;
  clearTimeout(timer);
  timer = undefined;
  console.info(`[connection] manual retry → (re)connect ${targetSn}`);
  void reconnect();
  return true;
}
