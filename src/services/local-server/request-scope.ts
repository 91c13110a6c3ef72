import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import { transportError } from "./answer.ts";
import { captureDeviceSessionScope, type SessionClient } from "./device-session.ts";
import { LocalTransportError } from "./errors.ts";
import { captureWebServiceAuthRetryScope, type WebServiceAuthRetryScope } from "./web-service/web-service-auth.ts";

/** What a call begins under: the account's session, the device's, and whatever the caller itself asks for. */
export type RequestScope = {
  isCurrent: () => boolean;
  requireCurrent: () => void;
  /** Runs the write only while everything still stands. Outside a device session there is nothing to write to. */
  commit: (write: () => void) => boolean;
  /** Fires when the device session ends. */
  signal: AbortSignal | undefined;
  auth: WebServiceAuthRetryScope | undefined;
};

export function requestScope(client: SessionClient, callerIsCurrent: () => boolean = () => true): RequestScope {
  const device = captureDeviceSessionScope(client);
  const auth = captureWebServiceAuthRetryScope(client);
  const standing = standingNow(() => device?.isCurrent() !== false && auth?.isCurrent() !== false, callerIsCurrent);
  const isCurrent = () => !standing.isOver();
  return {
    isCurrent,
    requireCurrent: standing.check,
    commit: (write) => isCurrent() && (device ? device.commit(write) : true),
    signal: device?.signal,
    auth,
  };
}

/** The failure of a request whose result came too late. Only questions can be forgotten; a write may have run. */
export function lateFailure(changesNothing: boolean, result: LocalHttpResult): Error {
  if (changesNothing) return new SessionBoundaryError();
  if (!result.ok && !result.requestMayHaveReachedServer) return transportError(result);
  const message = "session boundary crossed after mutation dispatch";
  return new LocalTransportError(message, "unknown", "response_body", result.elapsedMs, true);
}
