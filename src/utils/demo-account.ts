import type { Region } from "#shared/cloud-protocol.ts";
import { DEMO_ACCOUNTS_MARK, readDemoAccounts, type DemoAccount } from "#shared/demo-accounts.ts";
import { desktop } from "./desktop.ts";
import { servedSetting } from "./served-setting.ts";

/** Who may sign in to a simulated home. Undefined against a real cloud. */
export const demoAccount = (region: Region): DemoAccount | undefined => {
  const bridge = desktop();
  const accounts = bridge ? bridge.clouds?.demoAccounts : readDemoAccounts(servedSetting(DEMO_ACCOUNTS_MARK) ?? "");
  return accounts?.[region];
};
