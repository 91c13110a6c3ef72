import { getSessionEpoch } from "./epoch.ts";
import { getRegion } from "./region.ts";

/** What work for an account begins under. One region's tokens are worth nothing to the other's cloud. */
export const sessionStanding = () => ({ epoch: getSessionEpoch(), region: getRegion() });
export type SessionStanding = ReturnType<typeof sessionStanding>;
