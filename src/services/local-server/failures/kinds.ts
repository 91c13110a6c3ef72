import type { TransportCode } from "#shared/local-http.ts";
import { AuthProxyError } from "#src/services/account/index.ts";
import { LocalTransportError } from "../errors.ts";

/** The device couldn't be reached, or was lost on the way. */
export const OFFLINE_CODES: ReadonlySet<TransportCode> = new Set([
  "connection_refused",
  "connection_reset",
  "host_not_found",
  "network_unreachable",
  "browser_blocked_or_offline",
]);

/** Undefined when the way to the device isn't to blame. */
export function localTransportFailureKind(error: unknown): "timeout" | "offline" | undefined {
  if (!(error instanceof LocalTransportError)) return undefined;
  if (error.transportCode === "timeout") return "timeout";
  return OFFLINE_CODES.has(error.transportCode) ? "offline" : undefined;
}

/** The user has to sign in again before anything works. Takes an error, or its message alone. */
export function isSessionDeadError(error: unknown): boolean {
  if (error instanceof AuthProxyError) return error.status === 401;
  return (error instanceof Error ? error.message : String(error)).includes("SESSION_EXPIRED");
}

/** The device answered, but not with models that could be chosen. */
export class ModelStateUnresolvedError extends Error {
  override readonly name = "ModelStateUnresolvedError";
}
