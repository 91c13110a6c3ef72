import { DEMO_ACCOUNTS_MARK, readDemoAccounts, type DemoAccount } from "#shared/demo-accounts.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { desktop } from "./desktop.ts";

/** Who may sign in to a simulated home. Undefined against a real cloud. */
export function demoAccount(region: Region): DemoAccount | undefined {
  const bridge = desktop();
  if (bridge) return bridge.clouds?.demoAccounts?.[region];
  const mark = document.querySelector<HTMLMetaElement>(`meta[name="${DEMO_ACCOUNTS_MARK}"]`);
  return mark ? readDemoAccounts(mark.content)?.[region] : undefined;
}
