export { type AttemptPhase, ConnectionManager } from "./connection-manager.ts";
export { type ConnectionResult, desktopRouteResult } from "./connection-result.ts";
export {
  assertEndpointIdentity,
  type GateDecision,
  gateVerdict,
  IdentityMismatchError,
  type IdentityVerdict,
  verifyEndpointIdentity,
} from "./identity-gate.ts";
export { discoverLanDevices } from "./lan-discovery.ts";
export { NoWayError } from "./no-way-error.ts";
export { isSameRoute, prepareDesktopConnection } from "./prepare-desktop-connection.ts";
export { isAccessDenied, type PresenceOutcome, type PresenceVerdict } from "./presence.ts";
export { registerDeviceUnboundHandler, reportDeviceUnboundObserved } from "./unbound-device.ts";
