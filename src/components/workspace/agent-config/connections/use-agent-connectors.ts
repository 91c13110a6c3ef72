import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { useConnectorAccountUsage } from "#src/components/profile/connectors/use-account-usage.ts";
import { connectorAccountPoolEnabled } from "#src/services/connectors/account-usage.ts";
import { connectorFreshnessStore } from "#src/services/connectors/freshness/store.ts";
import { rowsOfAgent } from "#src/services/connectors/policies/agent-rows.ts";
import type { AgentConnectorPolicyRow } from "#src/services/connectors/policies/rows.ts";
import { currentConnectorIdentityKey } from "#src/stores/connectors/identity.ts";
import { runAgentConnectorPolicyMutation } from "#src/stores/connectors/policy-queue.ts";
import { knownAgentConnectorSources, loadConnectorPolicyFreshnessSources } from "#src/stores/connectors/sources.ts";
import { ownLife } from "#src/utils/session/index.ts";

/** Services without an account are no connections yet. */
const isConnected = ({ targetKind, provider }: AgentConnectorPolicyRow) =>
  targetKind !== "app" || provider.connections.some(({ status }) => status !== "revoked");

/** What an agent may use of the user's connections. All of it goes with the agent: no row of another one is ever shown. */
export function useAgentConnectors(agentId: string) {
  const version = useSyncExternalStore(connectorFreshnessStore.subscribe, connectorFreshnessStore.getVersion);
  const identityKey = currentConnectorIdentityKey();
  const [loadedFor, setLoadedFor] = useState("");
  const key = `${identityKey} ${agentId}`;
  const load = useCallback(async () => {
    if (!identityKey || !agentId) return;
    // It never overlaps a change of the same agent's rights.
    await runAgentConnectorPolicyMutation(agentId, () => loadConnectorPolicyFreshnessSources(agentId));
  }, [identityKey, agentId]);
  useEffect(() => {
    const { take, end } = ownLife();
    void load().then(() => take(key, setLoadedFor));
    return end;
  }, [load, key]);
  const sources = useMemo(
    () => (version >= 0 ? knownAgentConnectorSources(agentId) : knownAgentConnectorSources(agentId)),
    [version, agentId],
  );
  const accountIds = sources.providers.flatMap(({ connections }) => connections.map(({ id }) => id)).join(" ");
  const { status, accounts } = useConnectorAccountUsage(accountIds);
  const usage = useMemo(() => (status === "idle" ? undefined : { status, accounts }), [status, accounts]);
  const rows = useMemo(() => rowsOfAgent(sources, usage).filter(isConnected), [sources, usage]);
  const { catalog, custom, policy } = sources;
  return {
    rows,
    /** An agent may have all accounts of a service. */
    hasPool: connectorAccountPoolEnabled(usage),
    isLoading: loadedFor !== key && policy?.data === undefined,
    /** Nothing is there to show, and nobody knows whether there is something. */
    hasFailed: loadedFor === key && !rows.length && (catalog?.data === undefined || custom?.data === undefined),
    /** What was decided for the agent is known at all. */
    isKnown: policy?.data !== undefined,
    /** Only what is known for certain can be changed: a change replaces all that was decided before. */
    isWritable: policy?.status === "fresh",
    retry: () => void load(),
  };
}
export type AgentConnectors = ReturnType<typeof useAgentConnectors>;
