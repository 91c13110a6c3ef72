import type { StoreApi } from "zustand";
import { snMatches } from "#shared/device-serial.ts";
import { sameStanding } from "#shared/while-standing.ts";
import {
  ACCESS_DENIED,
  activateDeviceSession,
  currentSessionGeneration,
  DeviceUnboundError,
  invalidateDeviceSession,
  LocalServerError,
} from "#src/services/local-server/index.ts";
import { type ConnectionResult, prepareDesktopConnection } from "#src/utils/connection/index.ts";
import { getSessionEpoch, tokenStorage } from "#src/utils/session/index.ts";
import { type ConnectFeedback, type ConnectionState, type ConnectOptions, disconnected } from "./state.ts";

type Attempt = {
  deviceSn: string;
  /** Everyone who asked for this device meanwhile. */
  askers: ConnectFeedback[];
  ended: Promise<void>;
};

const accountNow = () => ({ epoch: getSessionEpoch(), generation: currentSessionGeneration() });

/** How the page gets to a device, changes to another one and lets go of it. Only the newest wish counts. */
export function connectionActions(
  store: StoreApi<ConnectionState>,
): Pick<ConnectionState, "connect" | "disconnect" | "reconnect"> {
  let running: Attempt | undefined;

  function connect(deviceSn: string, options: ConnectOptions = {}): Promise<void> {
    const { intent = "connect", prepared } = options;
    if (running && !prepared && snMatches(running.deviceSn, deviceSn)) {
      running.askers.push(options);
      return running.ended;
    }
    const attempt: Attempt = { deviceSn, askers: [options], ended: Promise.resolve() };
    running = attempt;
    const isSame = snMatches(store.getState().targetSn, deviceSn);
    invalidateDeviceSession(isSame ? "reconnect" : "device-switch", deviceSn);
    store.setState({
      ...disconnected,
      phase: intent === "connect" ? "discovering" : "reconnecting",
      targetSn: deviceSn,
      activeAttemptId: crypto.randomUUID(),
      connectionIntent: intent,
    });
    attempt.ended = run(attempt, prepared);
    return attempt.ended;
  }

  async function run(attempt: Attempt, prepared: ConnectionResult | undefined): Promise<void> {
    const account = accountNow();
    const tell = (what: keyof ConnectFeedback) => {
      if (running === attempt) for (const asker of attempt.askers) asker[what]?.();
    };
    const find = () => prepareDesktopConnection(attempt.deviceSn, () => tell("onLocalNetworkFailure"));
    let next: Partial<ConnectionState>;
    try {
      next = { phase: "connected", result: prepared ?? (await find()) };
    } catch (error) {
      console.warn(`[connection] connecting to ${attempt.deviceSn} failed:`, error);
      if (isBindingRejected(error)) tell("onBindingRejected");
      next = { phase: "failed", error: error instanceof Error ? error.message : String(error) };
    }
    if (running !== attempt) return;
    running = undefined;
    if (!sameStanding(account, accountNow())) next = disconnected;
    // First the session: who hears of the connection begins work under it.
    if (next.result) activateDeviceSession(next.result.client, tokenStorage.getUserSub());
    store.setState(next);
  }

  return {
    connect,
    disconnect: ({ reason = "disconnect", intent = "connect" } = {}) => {
      running = undefined;
      invalidateDeviceSession(reason);
      store.setState({ ...disconnected, connectionIntent: intent });
    },
    reconnect: async ({ automatic = false, ...feedback } = {}) => {
      const { targetSn } = store.getState();
      if (targetSn) await connect(targetSn, { ...feedback, intent: automatic ? "recover" : "reconnect" });
    },
  };
}

/** The device or its cloud says that this account can't use it. */
const isBindingRejected = (error: unknown): boolean =>
  error instanceof DeviceUnboundError || (error instanceof LocalServerError && error.code === ACCESS_DENIED);
