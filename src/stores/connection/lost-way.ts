import { snMatches } from "#shared/device-serial.ts";
import type { ConnectionResult } from "./state.ts";

const BEST_FIRST = ["lan", "p2p", "cloud"];

/**
 * Whether sockets over the earlier way lead nowhere now, however open they look. When a better way has come, the earlier
 * one still stands.
 */
export const hasLostWay = (now: ConnectionResult | null, before: ConnectionResult | null): boolean =>
  now !== null &&
  before !== null &&
  snMatches(now.deviceSn, before.deviceSn) &&
  now.baseUrl !== before.baseUrl &&
  BEST_FIRST.indexOf(now.mode) >= BEST_FIRST.indexOf(before.mode);
