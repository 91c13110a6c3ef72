import type { ConnectorAccountUsageView } from "../account-usage.ts";
import type { ConnectorPublication, CustomConnection } from "../custom/records.ts";
import type { ConnectorProvider } from "../records.ts";
import {
  buildChatConnectorAccountRows,
  type ChatConnectorAccountRow,
  isDeviceLocal,
  withAccountPool,
} from "./chat-rows.ts";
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

const byKey = (policies: readonly AgentConnectorPolicy[]) =>
  new Map(policies.map((policy) => [connectorPolicyKeyFromPolicy(policy), policy]));

/** What an agent may use of the user's connections, with the accounts that its device lets it have. */
export function rowsOfAgent(
  { providers, customConnections, policies, publications }: Known,
  usage: ConnectorAccountUsageView | undefined,
): AgentConnectorPolicyRow[] {
  return buildAgentConnectorPolicyRows(providers, customConnections, byKey(policies), publications).map((row) =>
    withAccountPool(row, usage),
  );
}

export type ConnectorsOfChat = {
  rows: readonly ChatConnectorAccountRow[];
  /** Whatever is on in the chat, its agent was told to leave these alone. */
  forbidden: ReadonlySet<string>;
};

/** `policy` has data once it is known what the agent may use. */
export function connectorsOfChat(
  sources: Known & { policy: { data?: unknown } | undefined },
  usage: ConnectorAccountUsageView | undefined,
): ConnectorsOfChat {
  const { providers, customConnections, policies, publications } = sources;
  // What runs on the device itself is switched for the agent, and the device says so itself.
  const locals = providers.filter(isDeviceLocal).map(({ id }) => id);
  const ofDevice = byKey(policies.filter((policy) => locals.includes(connectorPolicyKeyFromPolicy(policy))));
  const ofAgent = sources.policy?.data === undefined ? [] : rowsOfAgent(sources, usage);
  return {
    rows: buildChatConnectorAccountRows(providers, customConnections, ofDevice, publications, usage),
    forbidden: new Set(
      ofAgent.flatMap(({ id, active, enabled }) => (active && !enabled && !locals.includes(id) ? id : [])),
    ),
  };
}
