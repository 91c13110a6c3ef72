export { type ConnectionResult, desktopRouteResult } from "./connection-result.ts";
export {
  assertEndpointIdentity,
  type GateDecision,
  gateVerdict,
  IdentityMismatchError,
  type IdentityVerdict,
  verifyEndpointIdentity,
} from "./identity-gate.ts";
export { isSameRoute, prepareDesktopConnection } from "./prepare-desktop-connection.ts";
export { registerDeviceUnboundHandler, reportDeviceUnboundObserved } from "./unbound-device.ts";
