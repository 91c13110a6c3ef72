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

test("a switch has failed only where the device has it otherwise afterwards", async () => {
  onTestFinished(clearConnectorAccountUsage);
  let kept = { connection_id: "mail", provider_id: "mail", enabled: false, usable: false, revision: 1 };
  let arrives = false;
  const api = {
    list: async () => ({ capability: "connector.account_usage.v1" as const, accounts: [kept] }),
    set: async (_current: ConnectorAccountUsage, enabled: boolean) => {
      if (arrives) kept = { ...kept, enabled, revision: 2 };
      throw new Error("no answer");
    },
  };
  const scope = { key: "home", api, isCurrent: () => true };
  await loadConnectorAccountUsage(scope);
  const shown = () => {
    const { accounts, pending, errors } = useConnectorAccountUsageStore.getState();
    return [accounts["mail"]?.enabled, pending["mail"], errors["mail"] ?? false];
  };
  await expect(setConnectorAccountEnabled(scope, "mail", true)).rejects.toThrow("no answer");
  expect(shown()).toEqual([false, false, true]);
  arrives = true;
  await setConnectorAccountEnabled(scope, "mail", true);
  expect(shown()).toEqual([true, false, false]);
});
