import { DEMO_ACCOUNTS_MARK } from "#shared/demo-accounts.ts";
import { desktop } from "./desktop.ts";
import { servedSetting } from "./served-setting.ts";

/** A simulated home lies on this computer, which alone counts as no network for the browser. */
const isHomeHere = (): boolean => {
  const bridge = desktop();
  return Boolean(bridge ? bridge.clouds?.demoAccounts : servedSetting(DEMO_ACCOUNTS_MARK));
};

/** Whether the cloud and the devices may be reached. */
export const isOnline = (): boolean => navigator.onLine || isHomeHere();
