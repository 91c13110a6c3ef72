import { updateAgentConnectorPolicy, updateAgentConnectorTargetPolicy } from "#src/services/connectors/cloud-api.ts";
import {
  type AgentConnectorPolicy,
  buildAgentConnectorPolicyRows,
  connectorPolicyKeyFromPolicy,
} from "#src/services/connectors/policies/rows.ts";
import { runAgentConnectorPolicyMutation } from "./policy-queue.ts";
import { isSameService } from "#src/utils/connectors/known-services.ts";
import {
  knownAgentConnectorPolicies,
  loadAgentConnectorPolicies,
  loadConnectorPolicyFreshnessSources,
} from "./sources.ts";

const byConnector = (policies: readonly AgentConnectorPolicy[]) =>
  new Map(policies.map((one) => [connectorPolicyKeyFromPolicy(one), one]));

/** Brings what was decided for an agent. */
export const refreshAgentConnectorPolicies = (agentId: string): Promise<unknown> =>
  runAgentConnectorPolicyMutation(agentId, () => loadAgentConnectorPolicies(agentId));

/** Whether the user has said, here or elsewhere, that the agent may use a connector and this tool of it. */
export function isKnownToBeAllowed(agentId: string, connector: string, toolName: string | undefined): boolean {
  const stored = knownAgentConnectorPolicies(agentId).find((one) =>
    isSameService(connectorPolicyKeyFromPolicy(one), connector),
  );
  return stored?.enabled === true && !stored.disabled_tools.some((name) => name === toolName);
}

/** Lets an agent use a connector, and the tool that it asked for. All else that was decided about the two stays. */
export const letAgentUseConnector = (agentId: string, connector: string, toolName?: string): Promise<void> =>
  runAgentConnectorPolicyMutation(agentId, async () => {
    const { policies, policy, providers, customConnections, publications } =
      await loadConnectorPolicyFreshnessSources(agentId);
    // A change replaces the whole record, so what isn't known for certain would be lost.
    if (policy?.status !== "fresh") throw new Error("connector_policy_unknown");
    const rows = buildAgentConnectorPolicyRows(providers, customConnections, byConnector(policies), publications);
    const row = rows.find(({ id }) => id === connector);
    if (!row) throw new Error("connector_unknown");
    const { targetKind, targetId, providerId, policy: stored, defaultPolicyDisabledTools } = row;
    const { connection_id, default_account_alias, disabled_tools = defaultPolicyDisabledTools } = stored ?? {};
    const input = {
      agent_id: agentId,
      policy_scope_kind: "user",
      policy_scope_id: "",
      provider_id: providerId,
      target_kind: targetKind,
      target_id: targetId,
      ...(connection_id && { connection_id }),
      ...(default_account_alias && { default_account_alias }),
      disabled_tools: disabled_tools.filter((name) => name !== toolName),
      enabled: true,
    } as const;
    await (targetKind === "app"
      ? updateAgentConnectorPolicy(agentId, targetId, input)
      : updateAgentConnectorTargetPolicy(agentId, targetKind, targetId, input));
    await loadAgentConnectorPolicies(agentId);
  });
