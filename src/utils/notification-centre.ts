import { demoAccount } from "./demo-account.ts";
import { getRegion } from "./session/index.ts";

/** Whether the cloud's notices can be looked at here. So far only a simulated home shows them. */
export const hasNotificationCentre = (): boolean => demoAccount(getRegion()) !== undefined;
