import {
  connectorAccountPoolEnabled,
  connectorAccountUsageAllows,
  type ConnectorAccountUsageView,
} from "../account-usage.ts";
import { connectorStatus } from "../account-state.ts";
import type { ConnectorPublication, CustomConnection } from "../custom/records.ts";
import type { ConnectorAccount, ConnectorProvider } from "../records.ts";
import {
  type AgentConnectorPolicy,
  type AgentConnectorPolicyRow,
  buildAgentConnectorPolicyRows,
  compareConnectorSortEntries,
} from "./rows.ts";

/** A connector as a chat may use it: with the accounts that this device's agents may use. */
export type ChatConnectorAccountRow = AgentConnectorPolicyRow & {
  /** The user has an account there, whether the device may use it or not. */
  authorized: boolean;
};

export const isDeviceLocal = ({ auth_type }: Pick<ConnectorProvider, "auth_type">): boolean =>
  auth_type === "device_local";

/** Whether the service itself can be used, whatever is switched on. */
export const isOffered = ({ status, unified_state }: Pick<ConnectorProvider, "status" | "unified_state">): boolean =>
  ["active", "enabled"].includes(status) && unified_state !== "external_blocked";

export function buildChatConnectorAccountRows(
  providers: readonly ConnectorProvider[],
  custom: readonly CustomConnection[],
  localPolicies: ReadonlyMap<string, AgentConnectorPolicy> = new Map(),
  publications: readonly ConnectorPublication[] = [],
  usage?: ConnectorAccountUsageView,
): ChatConnectorAccountRow[] {
  const locals = new Set(providers.filter(isDeviceLocal).map(({ id }) => id));
  const policies = new Map([...localPolicies].filter(([key]) => locals.has(key)));
  const isPool = connectorAccountPoolEnabled(usage);
  const rows = buildAgentConnectorPolicyRows(providers, custom, policies, publications);
  return rows.map((row) => inChat(row)).toSorted(compareConnectorSortEntries);

  function inChat(row: AgentConnectorPolicyRow): ChatConnectorAccountRow {
    if (locals.has(row.id)) {
      const known = row.policy ? row : { ...row, enabled: false, inheritedDefaultPolicy: false };
      return { ...known, authorized: row.active };
    }
    const isApp = row.targetKind === "app";
    const authorized = row.activeConnections.filter((one) => connectorStatus(one) === "active");
    const usable = authorized.filter(({ id }) => connectorAccountUsageAllows(usage, id, row.providerId));
    const pinned = isPool ? undefined : localPolicies.get(row.providerId)?.connection_id;
    const selected = pinned ? usable.find(({ id }) => id === pinned) : usable.length === 1 ? usable[0] : undefined;
    const active = isApp ? authorized.length > 0 : row.active;
    const available = active && (!isApp || (usable.length > 0 && isOffered(row.provider)));
    return {
      ...row,
      policy: undefined,
      activeConnections: usable,
      selectedConnection: selected,
      connection: isApp ? (selected ?? (usable.length ? undefined : row.connection)) : undefined,
      status: isApp && authorized.length ? "active" : row.status,
      active,
      enabled: available,
      inheritedDefaultPolicy: available,
      authorized: active,
    };
  }
}

/** Where the device keeps no switches, a chat may stay with one account. It never moves to another by itself. */
export function withLegacyChatConnectorAccount(
  row: ChatConnectorAccountRow,
  connectionId: string | undefined,
): ChatConnectorAccountRow {
  if (row.targetKind !== "app" || isDeviceLocal(row.provider)) return row;
  const selected: ConnectorAccount | undefined = connectionId
    ? row.activeConnections.find(({ id }) => id === connectionId)
    : row.selectedConnection;
  return {
    ...row,
    selectedConnection: selected,
    connection: selected,
    enabled: row.enabled && selected !== undefined,
  };
}
