import { expect, test } from "vitest";
import type { CustomConnection } from "#src/services/connectors/custom/records.ts";
import { appPolicyRow, customPolicyRow } from "#src/services/connectors/policies/rows.ts";
import type { ConnectorProvider } from "#src/services/connectors/records.ts";
import { policyFromIntent } from "./agent-policy.ts";

const tools = ["read", "write"];
const server = {
  id: "1",
  kind: "custom_mcp",
  name: "Garden",
  status: "active",
  authorized_default_policy_enabled: true,
  tool_defs: tools.map((name) => ({ name })),
} as CustomConnection;
const mail = {
  id: "gmail",
  name: "Gmail",
  status: "active",
  capabilities: tools,
  default_policy_enabled: false,
  authorized_default_policy_enabled: true,
  connections: [{ id: "a", status: "active", account_alias: "a" }],
} as unknown as ConnectorProvider;

test.each([
  ["a server of the user's own", customPolicyRow(server, undefined, undefined)],
  ["a service", appPolicyRow(mail, undefined)],
])("before anything was decided, one tool that is switched off leaves the rest on: %s", (_, row) =>
  expect(policyFromIntent("main", row, { kind: "tool", toolName: "write", enabled: false })).toMatchObject({
    enabled: true,
    disabled_tools: ["write"],
  }),
);
