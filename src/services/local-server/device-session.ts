import { snMatches } from "#shared/device-serial.ts";
import { signOutSteps } from "#src/utils/session/index.ts";

/** What tells one client of the device's API from another. */
export type SessionClient = { readonly deviceSn: string; readonly baseUrl: string };

type DeviceSessionLease = {
  readonly ownerId: string | undefined;
  readonly deviceSn: string;
  readonly generation: number;
  client: SessionClient;
  readonly controller: AbortController;
};

/** The device session as some work found it when it began. */
export type DeviceSessionScope = Readonly<Omit<DeviceSessionLease, "controller">> & {
  /** Fires when the session ends. */
  readonly signal: AbortSignal;
  readonly isCurrent: () => boolean;
  /** Runs `write` only while the session still stands, and says whether it did. */
  readonly commit: (write: () => void) => boolean;
};

export type DeviceSessionInvalidation = {
  /** "account-reset", "device-switch", "disconnect", or what else ended the session. */
  reason: string;
  ownerId: string | undefined;
  deviceSn: string | undefined;
  /** The device to which the page switches. */
  nextDeviceSn: string | undefined;
};

type Handler = (ended: DeviceSessionInvalidation) => void;

const MOST_HANDLERS = 32;

// A page works with one device at a time, so there is one session for the whole page.
let active: DeviceSessionLease | undefined;
let generation = 0;
let accountGeneration = 0;
const handlers = new Map<string, Handler>();

/** Begins the session with a device that was just connected. One that still runs ends first. */
export function activateDeviceSession(client: SessionClient, ownerId: string | undefined): void {
  if (active) invalidateDeviceSession("device-switch", client.deviceSn);
  active = { ownerId, deviceSn: client.deviceSn, generation, client, controller: new AbortController() };
}

/** The same device is reached another way now. False when the session isn't with this device. */
export function updateDeviceSessionClient(client: SessionClient): boolean {
  if (!active || !snMatches(active.deviceSn, client.deviceSn)) return false;
  active.client = client;
  return true;
}

/** Ends the session at once: when this returns, nothing that began under it can write any more. */
export function invalidateDeviceSession(reason: string, nextDeviceSn?: string): void {
  const ended = active;
  // What belongs to an account is cleared even when no device was connected.
  if (!ended && reason !== "account-reset") return;
  active = undefined;
  generation += 1;
  ended?.controller.abort(reason);
  const invalidation = { reason, ownerId: ended?.ownerId, deviceSn: ended?.deviceSn, nextDeviceSn };
  for (const [key, handler] of handlers) {
    try {
      handler(invalidation);
    } catch (error) {
      console.error(`[device session] "${key}" didn't clean up`, error);
    }
  }
}

export const hasActiveDeviceSession = (): boolean => active !== undefined;

/**
 * Taken once when asynchronous work begins; its last step, the write, goes through `commit`. Undefined without a
 * session, or when it is served by another client than the expected one.
 */
export function captureDeviceSessionScope(expectedClient?: SessionClient): DeviceSessionScope | undefined {
  const lease = active;
  if (!lease || (expectedClient && !isSameClient(expectedClient, lease.client))) return undefined;
  const { ownerId, deviceSn, client, controller } = lease;
  const guard = makeSessionGuard();
  const isCurrent = () => active === lease && !controller.signal.aborted && !guard();
  return {
    ownerId,
    deviceSn,
    generation: lease.generation,
    client,
    signal: controller.signal,
    isCurrent,
    commit: (write) => {
      if (!isCurrent()) return false;
      write();
      return true;
    },
  };
}

const isSameClient = (a: SessionClient, b: SessionClient) =>
  snMatches(a.deviceSn, b.deviceSn) && a.baseUrl === b.baseUrl;

/** One handler for each key; a later one takes the place of the earlier. The result removes this handler only. */
export function registerDeviceSessionInvalidationHandler(key: string, handler: Handler): () => void {
  if (!handlers.has(key) && handlers.size >= MOST_HANDLERS)
    throw new RangeError(`device session invalidation handlers cannot exceed ${MOST_HANDLERS}`);
  handlers.set(key, handler);
  return () => {
    if (handlers.get(key) === handler) handlers.delete(key);
  };
}

/** Changes whenever an account is torn down in this page. */
export const currentSessionGeneration = (): number => accountGeneration;

export const bumpSessionGeneration = (): void => {
  accountGeneration += 1;
};

signOutSteps.fill("raiseSessionGeneration", bumpSessionGeneration);
signOutSteps.fill("endDeviceSession", () => invalidateDeviceSession("account-reset"));

/** The result turns true once the account of now has been torn down. */
export function makeSessionGuard(): () => boolean {
  const then = accountGeneration;
  return () => accountGeneration !== then;
}
