import { filledText, flag, list, listOrNull, oneOf, optional, or, record, text, type ReadBy } from "#shared/readers.ts";
import { redactConnectorSecretText } from "../../../utils/connectors/redact-secrets.ts";
import type { ConnectorPublication, CustomConnection, RiskLevel } from "../custom/records.ts";
import type { ConnectorAccount, ConnectorProvider } from "../records.ts";

export const CONNECTOR_KINDS = ["app", "custom_api", "custom_mcp"] as const;
/** What runs as software; hardware is chosen elsewhere. */
export type ConnectorKind = (typeof CONNECTOR_KINDS)[number];

export const policy = record({
  agent_id: or(text(256), ""),
  provider_id: filledText(512),
  target_kind: optional(oneOf(...CONNECTOR_KINDS)),
  target_id: optional(filledText(512)),
  enabled: flag,
  connection_id: optional(filledText(512)),
  default_account_alias: optional(filledText(512)),
  disabled_tools: or(list(text(256), 512), []),
  updated_at: optional(text(64)),
});
/** What was decided for one agent and one connector. */
export type AgentConnectorPolicy = ReadBy<typeof policy>;
export const readPolicies = record({ policies: listOrNull(policy, 256) });

export type PolicyTool = { name: string; displayName: string; description?: string; riskLevel: RiskLevel | undefined };

/** A connector as an agent, or a chat, may use it. */
export type AgentConnectorPolicyRow = {
  id: string;
  targetKind: ConnectorKind;
  targetId: string;
  providerId: string;
  name: string;
  description: string;
  status: string;
  toolCount: number;
  provider: ConnectorProvider;
  policy: AgentConnectorPolicy | undefined;
  /** The account that is shown, also when it can't be used. */
  connection: ConnectorAccount | undefined;
  /** The account that the agent would use. */
  selectedConnection: ConnectorAccount | undefined;
  activeConnections: readonly ConnectorAccount[];
  active: boolean;
  enabled: boolean;
  inheritedDefaultPolicy: boolean;
  defaultPolicyDisabledTools: readonly string[];
  tools: readonly PolicyTool[];
  customConnection?: CustomConnection;
};

export const connectorPolicyKey = (kind: string, id: string): string => (kind === "app" ? id : `${kind}:${id}`);
export const connectorPolicyKeyFromPolicy = ({ target_kind, target_id, provider_id }: AgentConnectorPolicy): string =>
  connectorPolicyKey(target_kind ?? "app", target_id ?? provider_id);

export function appPolicyRow(
  provider: ConnectorProvider,
  stored: AgentConnectorPolicy | undefined,
): AgentConnectorPolicyRow {
  const { id, connections, capabilities } = provider;
  const activeConnections = connections.filter(({ status }) => status === "active");
  const only = activeConnections.length === 1 ? activeConnections[0] : undefined;
  const isBound = Boolean(stored?.connection_id ?? stored?.default_account_alias);
  const bound =
    connections.find((one) => one.id === stored?.connection_id) ??
    connections.find((one) => one.account_alias === stored?.default_account_alias);
  // Whoever chose an account never gets another one in its place.
  const selected = isBound ? (bound?.status === "active" ? bound : undefined) : only;
  const connection = isBound
    ? bound
    : (selected ?? connections.find(({ status }) => status !== "revoked") ?? connections[0]);
  const inherited = provider.authorized_default_policy_enabled ?? provider.default_policy_enabled ?? false;
  return {
    id,
    targetKind: "app",
    targetId: id,
    providerId: id,
    name: redactConnectorSecretText(provider.name),
    description: redactConnectorSecretText(capabilities.join(" / ") || provider.category),
    status: connection?.status ?? (isBound ? "not_connected" : provider.status),
    toolCount: capabilities.length,
    provider,
    policy: stored,
    connection,
    selectedConnection: selected,
    activeConnections,
    active: selected !== undefined,
    enabled: (stored?.enabled ?? inherited) && selected !== undefined,
    inheritedDefaultPolicy: !stored && inherited,
    defaultPolicyDisabledTools: provider.default_policy_disabled_tools ?? [],
    tools: capabilities.map((name) => ({ name, displayName: redactConnectorSecretText(name), riskLevel: "read" })),
  };
}

const endpointText = ({ kind, url, method, base_url, endpoint_path }: CustomConnection): string =>
  kind === "custom_mcp" ? (url ?? "") : `${method ?? "GET"} ${base_url ?? ""}${endpoint_path ?? ""}`.trim();

export function customPolicyRow(
  connection: CustomConnection,
  stored: AgentConnectorPolicy | undefined,
  publication: ConnectorPublication | undefined,
): AgentConnectorPolicyRow {
  const { kind, id, status, tool_defs } = connection;
  const key = connectorPolicyKey(kind, id);
  const name = redactConnectorSecretText(connection.name);
  const isActive = status === "active";
  const inherited = connection.authorized_default_policy_enabled ?? publication?.default_policy_enabled ?? false;
  const off = publication?.default_policy_disabled_tools ?? [];
  const tools = tool_defs.map((tool) => ({
    name: tool.name,
    displayName: redactConnectorSecretText(tool.name),
    riskLevel: tool.risk_level,
    ...(tool.description && { description: redactConnectorSecretText(tool.description) }),
  }));
  return {
    id: key,
    targetKind: kind,
    targetId: id,
    providerId: key,
    name,
    description: redactConnectorSecretText(endpointText(connection)),
    status,
    toolCount: connection.tool_total ?? tools.length,
    provider: {
      id: key,
      name,
      category: "custom",
      auth_type: "oauth",
      capabilities: tools.map(({ displayName }) => displayName),
      default_policy_enabled: publication?.default_policy_enabled ?? false,
      default_policy_disabled_tools: [...off],
      status,
      sort_order: 0,
      connections: [],
    },
    policy: stored,
    connection: undefined,
    selectedConnection: undefined,
    activeConnections: [],
    active: isActive,
    enabled: (stored?.enabled ?? inherited) && isActive,
    inheritedDefaultPolicy: !stored && inherited,
    defaultPolicyDisabledTools: off,
    tools,
    customConnection: connection,
  };
}

/** Of each connection the offer that was changed last, among those that everybody can see. */
export function latestPublishedPublicationByConnectionId(
  publications: readonly ConnectorPublication[],
): Map<string, ConnectorPublication> {
  const latest = new Map<string, ConnectorPublication>();
  const time = ({ updated_at = "" }: ConnectorPublication) => Date.parse(updated_at) || 0;
  for (const one of publications) {
    if (one.review_status !== "published") continue;
    const held = latest.get(one.source_connection_id);
    if (!held || time(one) > time(held)) latest.set(one.source_connection_id, one);
  }
  return latest;
}

type SortEntry = { id: string; name: string; status: string; active: boolean };
const rank = ({ active, status }: SortEntry): number => {
  if (active) return 2;
  return ["expired", "error", "pending"].includes(status) ? 1 : 0;
};
const order = new Intl.Collator("en", { sensitivity: "base" });

/** What can be used comes first, then what needs the user; Latin names before all others. */
export function compareConnectorSortEntries(a: SortEntry, b: SortEntry): number {
  const isLatin = ({ name }: SortEntry) => Number(/^[a-z]/i.test(name));
  return rank(b) - rank(a) || isLatin(b) - isLatin(a) || order.compare(a.name, b.name) || order.compare(a.id, b.id);
}

/** All connectors of a user in one order, with what was decided about each. */
export function buildAgentConnectorPolicyRows(
  providers: readonly ConnectorProvider[],
  customConnections: readonly CustomConnection[],
  policies: ReadonlyMap<string, AgentConnectorPolicy>,
  publications: readonly ConnectorPublication[] = [],
): AgentConnectorPolicyRow[] {
  const published = latestPublishedPublicationByConnectionId(publications);
  const custom = customConnections
    .filter(({ status }) => status !== "revoked")
    .map((one) => customPolicyRow(one, policies.get(connectorPolicyKey(one.kind, one.id)), published.get(one.id)));
  const apps = providers.map((provider) => appPolicyRow(provider, policies.get(provider.id)));
  return [...apps, ...custom].toSorted(compareConnectorSortEntries);
}
