import { expect, onTestFinished, test, vi } from "vitest";
import type { ConnectorAccountUsage } from "#src/services/connectors/account-usage.ts";
import {
  clearConnectorAccountUsage,
  loadConnectorAccountUsage,
  setConnectorAccountEnabled,
  useConnectorAccountUsageStore,
} from "./usage.ts";

test("a list that was asked for before a switch doesn't undo it", async () => {
  onTestFinished(clearConnectorAccountUsage);
  let kept = { connection_id: "mail", provider_id: "mail", enabled: true, usable: true, revision: 1 };
  const snapshot = () => ({ capability: "connector.account_usage.v1" as const, accounts: [kept] });
  const api = {
    list: vi.fn(async () => snapshot()),
    set: async (_current: ConnectorAccountUsage, enabled: boolean) => (kept = { ...kept, enabled, revision: 2 }),
  };
  const scope = { key: "home", api, isCurrent: () => true };
  await loadConnectorAccountUsage(scope);
  const before = snapshot();
  const answer = Promise.withResolvers<typeof before>();
  api.list.mockReturnValueOnce(answer.promise);
  const late = loadConnectorAccountUsage(scope);
  await setConnectorAccountEnabled(scope, "mail", false);
  answer.resolve(before);
  await late;
  expect(useConnectorAccountUsageStore.getState().accounts["mail"]?.enabled).toBe(false);
});
