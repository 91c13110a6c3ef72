import { ROUTE_KINDS } from "#shared/device-route.ts";
import { snMatches } from "#shared/device-serial.ts";
import type { ConnectionResult } from "./state.ts";

/**
 * Whether sockets over the earlier way lead nowhere now, however open they look. When a better way has come, the earlier
 * one still stands.
 */
export const hasLostWay = (now: ConnectionResult | null, before: ConnectionResult | null): boolean =>
  now !== null &&
  before !== null &&
  snMatches(now.deviceSn, before.deviceSn) &&
  now.baseUrl !== before.baseUrl &&
  ROUTE_KINDS.indexOf(now.mode) >= ROUTE_KINDS.indexOf(before.mode);
