import type { StoreApi } from "zustand";
import { snKey, snMatches } from "#shared/device-serial.ts";
import type { DeviceBinding } from "#src/services/devices/index.ts";
import {
  activateDeviceSession,
  makeSessionGuard,
  connectFailureText,
  invalidateDeviceSession,
} from "#src/services/local-server/index.ts";
import {
  ConnectionManager,
  type ConnectionResult,
  isAccessDenied,
  NoWayError,
  prepareDesktopConnection,
} from "#src/utils/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { automaticAttempts } from "./automatic-attempts.ts";
import { listedBinding } from "./listed-binding.ts";
import { type ConnectFeedback, type ConnectionState, type ConnectOptions, deviceLeft, disconnected } from "./state.ts";

type Attempt = {
  deviceSn: string;
  binding: DeviceBinding | undefined;
  /** Everyone who asked for this device meanwhile. */
  askers: ConnectFeedback[];
  manager: ConnectionManager;
  ended: Promise<void>;
};

/** How the page gets to a device, changes to another one and lets go of it. Only the newest wish counts. */
export function connectionActions(
  store: StoreApi<ConnectionState>,
): Pick<ConnectionState, "connect" | "disconnect" | "reconnect"> {
  let running: Attempt | undefined;
  /** What the account's list said of the device that is connected, or is to be. */
  let binding: DeviceBinding | undefined;

  function connect(deviceSn: string, options: ConnectOptions = {}): Promise<void> {
    const { intent = "connect", prepared, hasMoved } = options;
    if (running && !prepared && !hasMoved && snMatches(running.deviceSn, deviceSn)) {
      running.askers.push(options);
      return running.ended;
    }
    const { phase, phaseDetail, result } = store.getState();
    if (intent === "connect" && !prepared && phase === "connected" && snMatches(result?.deviceSn, deviceSn))
      return Promise.resolve();
    running?.manager.abort();
    const isSame = snMatches(store.getState().targetSn, deviceSn);
    binding = options.binding ?? listedBinding.of(deviceSn) ?? (isSame ? binding : undefined);
    const manager = new ConnectionManager((phase) => {
      if (running === attempt && intent === "connect") store.setState({ phase });
    });
    const attempt: Attempt = { deviceSn, binding, askers: [options], manager, ended: Promise.resolve() };
    running = attempt;
    invalidateDeviceSession(isSame ? "reconnect" : "device-switch", deviceSn);
    store.setState({
      ...disconnected,
      phase: intent === "connect" ? "discovering" : "reconnecting",
      targetSn: deviceSn,
      // What was wrong stands until it is known that it isn't any more.
      phaseDetail: intent === "connect" ? "" : phaseDetail,
      activeAttemptId: crypto.randomUUID(),
      connectionIntent: intent,
    });
    attempt.ended = run(attempt, prepared, intent !== "connect");
    return attempt.ended;
  }

  async function run(attempt: Attempt, prepared: ConnectionResult | undefined, isPatient: boolean): Promise<void> {
    const { deviceSn, binding, manager, askers } = attempt;
    const isTornDown = makeSessionGuard();
    const { isOver } = standingNow(() => !isTornDown());
    const tell = (what: keyof ConnectFeedback) => {
      if (running === attempt) for (const asker of askers) asker[what]?.();
    };
    const onLocalNetworkFailure = () => tell("onLocalNetworkFailure");
    const find = () =>
      desktop()?.deviceConnections
        ? prepareDesktopConnection(deviceSn, onLocalNetworkFailure)
        : manager.connect(deviceSn, { binding, onLocalNetworkFailure, isPatient });
    let next: Partial<ConnectionState>;
    try {
      next = { phase: "connected", phaseDetail: "", result: prepared ?? (await find()) };
    } catch (error) {
      if (running === attempt) console.warn(`[connection] connecting to ${deviceSn} failed:`, error);
      const isDenied = isAccessDenied(error);
      if (isDenied) tell("onBindingRejected");
      next = {
        phase: "failed",
        phaseDetail: connectFailureText(error) ?? "",
        isDenied,
        error: error instanceof Error ? error.message : String(error),
        // A way that never was isn't told as lost.
        ...(error instanceof NoWayError && desktop() && { routesBySn: withoutRoute(deviceSn) }),
      };
    }
    if (running !== attempt) return;
    running = undefined;
    if (isOver()) next = disconnected;
    // First the session: who hears of the connection begins work under it.
    if (next.result) activateDeviceSession(next.result.client, tokenStorage.getUserSub());
    store.setState(next);
  }

  function withoutRoute(deviceSn: string): ConnectionState["routesBySn"] {
    const { routesBySn } = store.getState();
    return { [snKey(deviceSn)]: null, ...routesBySn };
  }

  return {
    connect,
    disconnect: ({ reason = "disconnect", intent = "connect", leaveWorkspace = false } = {}) => {
      running?.manager.abort();
      running = undefined;
      invalidateDeviceSession(reason);
      if (leaveWorkspace) deviceLeft.tell();
      store.setState({ ...disconnected, connectionIntent: intent });
    },
    reconnect: async ({ automatic = false, ...feedback } = {}) => {
      const { targetSn } = store.getState();
      if (!targetSn) return;
      if (!automatic) automaticAttempts.beginAnew();
      automaticAttempts.reconnectedAt = performance.now();
      await connect(targetSn, { ...feedback, intent: automatic ? "recover" : "reconnect" });
    },
  };
}
