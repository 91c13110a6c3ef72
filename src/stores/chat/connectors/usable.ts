import {
  buildChatConnectorAccountRows,
  type ChatConnectorAccountRow,
  isDeviceLocal,
  withLegacyChatConnectorAccount,
} from "#src/services/connectors/policies/chat-rows.ts";
import { connectorAccountPoolEnabled } from "#src/services/connectors/account-usage.ts";
import { connectorPolicyKey, connectorPolicyKeyFromPolicy } from "#src/services/connectors/policies/rows.ts";
import {
  connectorPolicySnapshotFromRow,
  type ConnectorPolicySnapshot,
} from "#src/services/connectors/policies/snapshots.ts";
import {
  type ConnectorFreshnessSources,
  knownAgentConnectorPolicies,
  knownConnectorSources,
} from "../../connectors/sources.ts";
import { currentConnectorAccountUsageView } from "../../connectors/usage.ts";
import { accountOfChat, type Choice, MOST_TARGETS, overrideOf, selectionTargetOf } from "./selection.ts";

/** The connectors of the cloud that chats on this device may use. */
function rowsOf({ providers, customConnections, publications }: ConnectorFreshnessSources): ChatConnectorAccountRow[] {
  const ofTheCloud = providers.filter((provider) => !isDeviceLocal(provider));
  const usage = currentConnectorAccountUsageView();
  return buildChatConnectorAccountRows(ofTheCloud, customConnections, new Map(), publications, usage);
}

/**
 * Undefined as long as not everything about them is known: nobody may take that for a switch that is off. `accountOf` names
 * the account of a service where the device has no switches that say which ones count.
 */
function freshRows(accountOf: (service: string) => string | undefined): ChatConnectorAccountRow[] | undefined {
  const sources = knownConnectorSources();
  const usage = currentConnectorAccountUsageView();
  if (!sources.complete || !usage || usage.status === "error") return undefined;
  const rows = rowsOf(sources);
  if (connectorAccountPoolEnabled(usage)) return rows;
  return rows.map((row) => withLegacyChatConnectorAccount(row, accountOf(row.providerId)));
}

/** The account that the user has given an agent. */
const accountOfAgent = (agentId: string, service: string): string | undefined =>
  knownAgentConnectorPolicies(agentId).find((one) => connectorPolicyKeyFromPolicy(one) === service)?.connection_id;

/** With which connectors an agent's new chat begins. Undefined as long as not everything about them is known. */
export function readFreshNewChatConnectorDefaults(agentId: string): Choice | undefined {
  return freshRows((service) => accountOfAgent(agentId, service))
    ?.filter(({ enabled }) => enabled)
    .map(({ targetKind, targetId }) => overrideOf({ target_kind: targetKind, target_id: targetId, enabled: true }));
}

/** What the user has switched off for the next chat can only take away, never add. */
export function newChatCheckedConnectorTargets(defaults: Choice, draft: Choice): Choice {
  const closed = new Set(draft.filter(({ enabled }) => !enabled).map(({ provider }) => provider));
  return defaults.filter(({ enabled, provider }) => enabled && !closed.has(provider));
}

/**
 * What a message says about the connectors that are on in its chat. Undefined when that isn't known for certain; an
 * empty list says that there are none.
 */
export function readFreshChatConnectorRuntimePolicies(
  agentId: string,
  conversationId: string,
  choice: Choice,
): ConnectorPolicySnapshot[] | undefined {
  const chosen = new Set(
    choice.flatMap((one) => {
      const target = selectionTargetOf(one);
      return target?.enabled ? [connectorPolicyKey(target.target_kind, target.target_id)] : [];
    }),
  );
  if (chosen.size > MOST_TARGETS) return undefined;
  const isPool = connectorAccountPoolEnabled(currentConnectorAccountUsageView());
  return freshRows((service) => accountOfChat(conversationId, service) ?? accountOfAgent(agentId, service))
    ?.filter(({ targetKind, targetId }) => chosen.has(connectorPolicyKey(targetKind, targetId)))
    .map((row) => {
      const { id, account_alias } = (!isPool && row.targetKind === "app" && row.selectedConnection) || {};
      return {
        ...connectorPolicySnapshotFromRow(row),
        enabled: row.enabled,
        ...(id && { connection_id: id }),
        ...(account_alias && { default_account_alias: account_alias }),
      };
    });
}
