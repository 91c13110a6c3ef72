import { isSameService } from "../../../utils/connectors/known-services.ts";
import type { ChatConnectorOverride } from "../../local-server/index.ts";
import type { ConnectorAccountUsageView } from "../account-usage.ts";
import type { ConnectorPublication, CustomConnection } from "../custom/records.ts";
import type { ConnectorAccount, ConnectorProvider } from "../records.ts";
import { buildChatConnectorAccountRows, type ChatConnectorAccountRow, isDeviceLocal } from "./chat-rows.ts";
import { type InTheWay, inTheWayOf } from "./in-the-way.ts";
import {
  type AgentConnectorPolicy,
  type AgentConnectorPolicyRow,
  buildAgentConnectorPolicyRows,
  connectorPolicyKey,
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

const policyRows = ({ providers, customConnections, policies, publications }: Known) =>
  buildAgentConnectorPolicyRows(providers, customConnections, byKey(policies), publications);

/** A connection of the user's as an agent has it. */
export type ConnectorOfAgent = AgentConnectorPolicyRow & { inTheWay: InTheWay | undefined };

/** What an agent may use of the user's connections, in whichever chat. */
export const rowsOfAgent = (known: Known, usage: ConnectorAccountUsageView | undefined): ConnectorOfAgent[] =>
  policyRows(known).map((row) => {
    const inTheWay = inTheWayOf(row, { usage });
    // An agent for which no account was chosen has all that its device lets it have.
    const active = !inTheWay || ["device", "agent"].includes(inTheWay.at);
    return { ...row, inTheWay, active, enabled: !inTheWay };
  });

type Chosen = readonly ChatConnectorOverride[] | undefined;
type KnownOfAgent = Known & {
  /** Has data once it is known what the agent may use. */
  policy: { data?: unknown } | undefined;
};

/** One service as an agent has it in a chat. Undefined for what isn't known at all. */
export function connectorInChat(
  sources: KnownOfAgent,
  usage: ConnectorAccountUsageView | undefined,
  { service, tool, choice }: { service: string; tool: string | undefined; choice: Chosen },
): ConnectorOfAgent | undefined {
  const [row] = policyRows({
    ...sources,
    providers: sources.providers.filter(({ id }) => isSameService(id, service)),
    customConnections: sources.customConnections.filter(({ kind, id }) => connectorPolicyKey(kind, id) === service),
  });
  const isAgentUnknown = sources.policy?.data === undefined;
  return row && { ...row, inTheWay: inTheWayOf(row, { usage, isAgentUnknown, tool, choice }) };
}

export type ConnectorsOfChat = {
  rows: readonly ChatConnectorAccountRow[];
  /** What keeps the chat's agent from each of those that it can't use there. */
  inTheWay: ReadonlyMap<string, InTheWay>;
  /** Of services with several accounts the one that the agent was given. */
  given: ReadonlyMap<string, ConnectorAccount>;
};

/** Without a choice all is on in the chat. */
export function connectorsOfChat(
  sources: KnownOfAgent,
  usage: ConnectorAccountUsageView | undefined,
  choice?: Chosen,
): ConnectorsOfChat {
  const { providers, customConnections, policies, publications } = sources;
  // What runs on the device itself is switched for the agent, and the device says so itself.
  const locals = providers.filter(isDeviceLocal).map(({ id }) => id);
  const ofDevice = byKey(policies.filter((policy) => locals.includes(connectorPolicyKeyFromPolicy(policy))));
  const isAgentUnknown = sources.policy?.data === undefined;
  const ofAgent = policyRows(sources);
  const ways = ofAgent.flatMap((row) => {
    const inTheWay = inTheWayOf(row, { usage, isAgentUnknown, choice });
    return inTheWay ? [[row.id, inTheWay] as const] : [];
  });
  const given = ofAgent.flatMap(({ id, policy, selectedConnection: account }) =>
    policy?.connection_id && account ? [[id, account] as const] : [],
  );
  return {
    rows: buildChatConnectorAccountRows(providers, customConnections, ofDevice, publications, usage),
    inTheWay: new Map(ways),
    given: new Map(given),
  };
}
