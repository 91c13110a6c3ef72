import { updateAgentConnectorPolicy, updateAgentConnectorTargetPolicy } from "#src/services/connectors/cloud-api.ts";
import {
  type AgentConnectorPolicy,
  type AgentConnectorPolicyRow,
  connectorPolicyKeyFromPolicy,
} from "#src/services/connectors/policies/rows.ts";
import { isSameConnectorTool } from "#src/services/connectors/guides/tool-error.ts";
import { rowsOfAgent } from "#src/services/connectors/policies/agent-rows.ts";
import { runAgentConnectorPolicyMutation } from "./policy-queue.ts";
import { isSameService } from "#src/utils/connectors/known-services.ts";
import {
  knownAgentConnectorPolicies,
  loadAgentConnectorPolicies,
  loadConnectorPolicyFreshnessSources,
} from "./sources.ts";
import { currentConnectorAccountUsageView } from "./usage.ts";

/** Brings what was decided for an agent. */
export const refreshAgentConnectorPolicies = (agentId: string): Promise<unknown> =>
  runAgentConnectorPolicyMutation(agentId, () => loadAgentConnectorPolicies(agentId));

/** Whether the user has said, here or elsewhere, that the agent may use a connector and this tool of it. */
export function isKnownToBeAllowed(agentId: string, connector: string, toolName: string | undefined): boolean {
  const stored = knownAgentConnectorPolicies(agentId).find((one) =>
    isSameService(connectorPolicyKeyFromPolicy(one), connector),
  );
  const isAsked = (name: string) => isSameConnectorTool(connector, name, toolName);
  return stored?.enabled === true && !stored.disabled_tools.some(isAsked);
}

type PolicyInput = Parameters<typeof updateAgentConnectorPolicy>[2];

const isAsWanted = (stored: AgentConnectorPolicy | undefined, wanted: PolicyInput): boolean =>
  stored?.enabled === wanted.enabled &&
  stored.connection_id === wanted.connection_id &&
  stored.disabled_tools.length === wanted.disabled_tools.length &&
  new Set<string>([...stored.disabled_tools, ...wanted.disabled_tools]).size === wanted.disabled_tools.length;

/** Decides anew about an agent and a connector. A change replaces the whole record, so it is made from a fresh one. */
const decide = (agentId: string, connector: string, change: (row: AgentConnectorPolicyRow) => PolicyInput) =>
  runAgentConnectorPolicyMutation(agentId, async () => {
    const sources = await loadConnectorPolicyFreshnessSources(agentId);
    // What isn't known for certain would be lost.
    if (sources.policy?.status !== "fresh") throw new Error("connector_policy_unknown");
    const row = rowsOfAgent(sources, currentConnectorAccountUsageView()).find(({ id }) => id === connector);
    if (!row) throw new Error("connector_unknown");
    const { targetKind, targetId } = row;
    const input = change(row);
    const write = () =>
      targetKind === "app"
        ? updateAgentConnectorPolicy(agentId, targetId, input)
        : updateAgentConnectorTargetPolicy(agentId, targetKind, targetId, input);
    const failure = await write().then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    await loadAgentConnectorPolicies(agentId);
    // An answer that got lost says nothing; what is stored by now does.
    const stored = knownAgentConnectorPolicies(agentId).find((one) => connectorPolicyKeyFromPolicy(one) === connector);
    if (failure && !isAsWanted(stored, input)) throw failure.error;
  });

const recordOf = (agentId: string, { providerId, targetKind, targetId }: AgentConnectorPolicyRow) =>
  ({
    agent_id: agentId,
    policy_scope_kind: "user",
    policy_scope_id: "",
    provider_id: providerId,
    target_kind: targetKind,
    target_id: targetId,
  }) as const;

/** Lets an agent use a connector, and the tool that it asked for. All else that was decided about the two stays. */
export const letAgentUseConnector = (agentId: string, connector: string, toolName?: string): Promise<void> =>
  decide(agentId, connector, (row) => {
    const { connection_id, default_account_alias, disabled_tools = row.defaultPolicyDisabledTools } = row.policy ?? {};
    return {
      ...recordOf(agentId, row),
      ...(connection_id && { connection_id }),
      ...(default_account_alias && { default_account_alias }),
      disabled_tools: disabled_tools.filter((name) => !isSameConnectorTool(connector, name, toolName)),
      enabled: true,
    };
  });

/** What the user changes about an agent and a connector: the account, the whole of it, or one tool. */
export type PolicyIntent =
  /** Undefined gives it all that the device lets it have. */
  | { kind: "default_connection"; connectionId: string | undefined }
  | { kind: "enabled"; enabled: boolean }
  | { kind: "tool"; toolName: string; enabled: boolean };

export function policyFromIntent(agentId: string, row: AgentConnectorPolicyRow, intent: PolicyIntent): PolicyInput {
  const { policy, activeConnections, inheritedDefaultPolicy, defaultPolicyDisabledTools } = row;
  // Until the user decides, what holds is what the row shows.
  let enabled = policy?.enabled ?? inheritedDefaultPolicy;
  let account = row.selectedConnection;
  let disabled = [...(policy?.disabled_tools ?? defaultPolicyDisabledTools)];
  if (intent.kind === "default_connection") {
    account = activeConnections.find(({ id }) => id === intent.connectionId);
    if (!account && intent.connectionId !== undefined)
      throw new Error(`Connector account ${intent.connectionId} is no longer active`);
  } else if (!row.active) throw new Error(`Connector ${row.id} is no longer active`);
  else if (intent.kind === "enabled") enabled = intent.enabled;
  else {
    disabled = disabled.filter((name) => name !== intent.toolName);
    if (!intent.enabled) disabled.push(intent.toolName);
  }
  // Without one of its own it has all of several.
  if (row.targetKind === "app" && !account && !activeConnections.length)
    throw new Error(`Connector ${row.id} no longer has an active account`);
  return {
    ...recordOf(agentId, row),
    ...(row.targetKind === "app" &&
      account && { connection_id: account.id, default_account_alias: account.account_alias }),
    disabled_tools: disabled,
    enabled,
  };
}

export const changeAgentPolicy = (agentId: string, connector: string, intent: PolicyIntent): Promise<void> =>
  decide(agentId, connector, (row) => policyFromIntent(agentId, row, intent));
