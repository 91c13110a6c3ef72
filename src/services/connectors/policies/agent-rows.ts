import type { ConnectorAccountUsageView } from "../account-usage.ts";
import type { ConnectorPublication, CustomConnection } from "../custom/records.ts";
import type { ConnectorProvider } from "../records.ts";
import { withAccountPool } from "./chat-rows.ts";
import {
  type AgentConnectorPolicy,
  type AgentConnectorPolicyRow,
  buildAgentConnectorPolicyRows,
  connectorPolicyKeyFromPolicy,
} from "./rows.ts";

type Known = {
  providers: readonly ConnectorProvider[];
  customConnections: readonly CustomConnection[];
  policies: readonly AgentConnectorPolicy[];
  publications: readonly ConnectorPublication[];
};

/** What an agent may use of the user's connections, with the accounts that its device lets it have. */
export function rowsOfAgent(
  { providers, customConnections, policies, publications }: Known,
  usage: ConnectorAccountUsageView | undefined,
): AgentConnectorPolicyRow[] {
  const byKey = new Map(policies.map((policy) => [connectorPolicyKeyFromPolicy(policy), policy]));
  return buildAgentConnectorPolicyRows(providers, customConnections, byKey, publications).map((row) =>
    withAccountPool(row, usage),
  );
}
