import {
  ACCESS_DENIED,
  DeviceUnboundError,
  type LocalServerClient,
  LocalServerError,
} from "#src/services/local-server/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { assertEndpointIdentity } from "./identity-gate.ts";
import { reportDeviceUnboundObserved } from "./unbound-device.ts";

/** "inconclusive": it can't be said whether the device is there. */
export type PresenceOutcome = "reachable" | "unreachable" | "inconclusive";
/** `checkedAt` in milliseconds since 1970. */
export type PresenceVerdict = { outcome: PresenceOutcome; checkedAt: number };

/** The device is there, and this account may not use it. */
export class PresenceAuthDeniedError extends Error {
  override readonly name = "PresenceAuthDeniedError";
  constructor(cause: unknown) {
    super("Device access was denied", { cause });
  }
}

/** The device is there, but couldn't find out whether this account may use it. */
export class PresenceAuthUnavailableError extends Error {
  override readonly name = "PresenceAuthUnavailableError";
  constructor(cause: unknown) {
    super("Device authorization could not be verified", { cause });
  }
}

/** The device or its cloud says that this account can't use it. */
export const isAccessDenied = (error: unknown): boolean =>
  error instanceof DeviceUnboundError || (error instanceof LocalServerError && error.code === ACCESS_DENIED);

const AUTHORIZATION_MS = 10_000;

/** Passes when the endpoint is the device and takes the account, while somebody still wants to know. */
export async function verifyPresence(
  client: Pick<LocalServerClient, "fetchIdentity" | "ensureAuth">,
  deviceSn: string,
  label: string,
  timeoutMs: number,
  isCurrent: () => boolean,
): Promise<void> {
  const requireCurrent = () => {
    if (!isCurrent()) throw new SessionBoundaryError();
  };
  requireCurrent();
  await assertEndpointIdentity(client, deviceSn, label, { timeoutMs });
  requireCurrent();
  try {
    await client.ensureAuth({ timeoutMs: AUTHORIZATION_MS, presenceIsCurrent: isCurrent });
  } catch (error) {
    requireCurrent();
    reportDeviceUnboundObserved(error);
    throw isAccessDenied(error) ? new PresenceAuthDeniedError(error) : new PresenceAuthUnavailableError(error);
  }
  requireCurrent();
}
