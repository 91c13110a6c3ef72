import { expect, onTestFinished, test } from "vitest";
import type { ConnectorAccountUsage } from "#src/services/connectors/account-usage.ts";
import {
  clearConnectorAccountUsage,
  loadConnectorAccountUsage,
  setConnectorAccountEnabled,
  useConnectorAccountUsageStore,
} from "./usage.ts";

test("a list that was asked for before a switch doesn't undo it", async () => {
  onTestFinished(clearConnectorAccountUsage);
  const account = { connection_id: "mail", provider_id: "mail", enabled: true, usable: true, revision: 1 };
  const lists = [0, 1, 2].map(() => Promise.withResolvers<ConnectorAccountUsage[]>());
  const left = lists.map(async ({ promise }) => ({
    capability: "connector.account_usage.v1" as const,
    accounts: await promise,
  }));
  const api = {
    list: () => left.shift()!,
    set: async (current: ConnectorAccountUsage, enabled: boolean) => ({ ...current, enabled, revision: 2 }),
  };
  const scope = { key: "home", api, isCurrent: () => true };
  const isOn = () => useConnectorAccountUsageStore.getState().accounts["mail"]?.enabled;
  lists[0]?.resolve([account]);
  await loadConnectorAccountUsage(scope);

  const late = loadConnectorAccountUsage(scope);
  await setConnectorAccountEnabled(scope, "mail", false);
  lists[1]?.resolve([account]);
  await late;
  expect(isOn()).toBe(false);
  // Somebody has switched it on elsewhere.
  lists[2]?.resolve([{ ...account, revision: 3 }]);
  await loadConnectorAccountUsage(scope);
  expect(isOn()).toBe(true);
});
