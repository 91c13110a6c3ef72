import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { changeAgentPolicy } from "../../connectors/agent-policy.ts";
import {
  knownConnectorSources,
  loadChatConnectorAccountSources,
  loadConnectorPolicyFreshnessSources,
} from "../../connectors/sources.ts";
import { readFreshChatConnectorRuntimePolicies, readFreshNewChatConnectorDefaults } from "./usable.ts";

const USAGE = "GET /api/v1/connectors/account-usage";
const mail = [{ provider: "gmail", enabled: true }];
const policies = () => readFreshChatConnectorRuntimePolicies("main", "a", mail);

test("a device that can't say which accounts may be used isn't told that none may", async () => {
  const { device } = await connectedPage();
  device.fail(USAGE, { status: 500 });
  await loadChatConnectorAccountSources();
  expect([policies(), readFreshNewChatConnectorDefaults("main")]).toEqual([undefined, undefined]);
  await loadChatConnectorAccountSources(true);
  expect(policies()).toMatchObject([{ provider_id: "gmail", enabled: true }]);
});

test("on an older device an agent has the account that it was given, in each message as in its settings", async () => {
  const { device } = await connectedPage();
  device.fail(USAGE, { status: 404 });
  await loadConnectorPolicyFreshnessSources("main");
  const isUsual = () => readFreshNewChatConnectorDefaults("main")?.some(({ provider }) => provider === "gmail");
  expect([policies()?.[0]?.enabled, isUsual()]).toEqual([false, false]);
  const account = knownConnectorSources().providers.find(({ id }) => id === "gmail")?.connections[1]?.id;
  await changeAgentPolicy("main", "gmail", { kind: "default_connection", connectionId: account });
  expect([policies()?.[0], isUsual()]).toMatchObject([{ enabled: true, connection_id: account }, true]);
});
