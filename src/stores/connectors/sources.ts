import { listAgentConnectorPolicies } from "#src/services/connectors/cloud-api.ts";
import {
  allCustomConnections,
  listConnectorPublications,
  listedTogether,
} from "#src/services/connectors/custom/listing.ts";
import type { ConnectorPublication, CustomConnection } from "#src/services/connectors/custom/records.ts";
import {
  CONNECTOR_CATALOG_RESOURCE,
  CONNECTOR_CUSTOM_RESOURCE,
  CONNECTOR_PUBLICATION_RESOURCE,
  connectorPolicyResource,
  type ConnectorFreshnessResource,
} from "#src/services/connectors/freshness/keys.ts";
import {
  connectorFreshnessStore,
  type ConnectorFreshnessSnapshot,
  loadConnectorFreshResource,
} from "#src/services/connectors/freshness/store.ts";
import type { AgentConnectorPolicy } from "#src/services/connectors/policies/rows.ts";
import type { ConnectorProvider } from "#src/services/connectors/records.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "../connection/index.ts";
import { loadConnectorCatalogue } from "./catalogue.ts";
import { hasHeardOfServers, loadCustomMCPDeviceCatalog } from "./custom/device.ts";
import { currentConnectorIdentityKey, currentConnectorWebFreshnessIdentity } from "./identity.ts";
import { captureUsageScope, currentConnectorAccountUsageView, loadConnectorAccountUsage } from "./usage.ts";

type Snapshot = ConnectorFreshnessSnapshot | undefined;

/** All that says which connectors there are, and how far each answer can be trusted. */
export type ConnectorFreshnessSources = {
  providers: readonly ConnectorProvider[];
  customConnections: readonly CustomConnection[];
  publications: readonly ConnectorPublication[];
  catalog: Snapshot;
  custom: Snapshot;
  publication: Snapshot;
  /** Every source is fresh, so what isn't there doesn't exist. */
  complete: boolean;
  hasAnyData: boolean;
};

const read = (resource: ConnectorFreshnessResource): Snapshot =>
  currentConnectorIdentityKey()
    ? connectorFreshnessStore.read(currentConnectorWebFreshnessIdentity(), resource)
    : undefined;
const load = (resource: ConnectorFreshnessResource, loader: () => Promise<readonly object[]>) =>
  loadConnectorFreshResource(
    currentConnectorWebFreshnessIdentity(),
    resource,
    loader as () => Promise<readonly Record<string, unknown>[]>,
  );

const isServer = ({ kind }: CustomConnection) => kind === "custom_mcp";
/** `hasDeleted`: one of the user's servers has just gone. */
export const loadCustomConnections = ({ hasDeleted = false } = {}): Promise<Snapshot> =>
  load(CONNECTOR_CUSTOM_RESOURCE, async () => {
    const hadServers = hasDeleted || knownConnectorSources().customConnections.some(isServer);
    // Whether a server works, only the device knows. It goes on with those that it hasn't heard the end of, and it may
    // have been away then.
    const tellsOfNone = hadServers || !hasHeardOfServers();
    return listedTogether(await loadCustomMCPDeviceCatalog(await allCustomConnections(), { tellsOfNone }));
  });
/** A device that was away while the last server was deleted would go on with it. */
export const tellDevicesOfServers = (): (() => void) =>
  useConnectionStore.subscribe(({ result }, before) => {
    const isNew = result && result !== before.result;
    if (isNew && knownConnectorSources().custom?.data) void loadCustomConnections();
  });

export const loadPublications = () => load(CONNECTOR_PUBLICATION_RESOURCE, listConnectorPublications);

/** What is known now; nothing is asked for. */
export function knownConnectorSources(): ConnectorFreshnessSources {
  const catalog = read(CONNECTOR_CATALOG_RESOURCE);
  const custom = read(CONNECTOR_CUSTOM_RESOURCE);
  const publication = read(CONNECTOR_PUBLICATION_RESOURCE);
  const all = [catalog, custom, publication];
  return {
    providers: (catalog?.data ?? []) as ConnectorProvider[],
    customConnections: (custom?.data ?? []) as CustomConnection[],
    publications: (publication?.data ?? []) as ConnectorPublication[],
    catalog,
    custom,
    publication,
    complete: all.every((one) => one?.status === "fresh" && one.data !== undefined),
    hasAnyData: all.some((one) => one?.data !== undefined),
  };
}

const loading = new OneForAll<void>();

/** Brings what isn't fresh. It never fails: each source tells how it stands. */
export async function loadChatConnectorAccountSources(anew = false): Promise<ConnectorFreshnessSources> {
  const identityKey = currentConnectorIdentityKey();
  if (!identityKey) return knownConnectorSources();
  await loading.run(`${identityKey} ${anew}`, async () => {
    const { catalog, custom, publication } = knownConnectorSources();
    const isOld = (one: Snapshot) => anew || one?.status !== "fresh";
    await Promise.all([
      isOld(catalog) && loadConnectorCatalogue(),
      isOld(custom) && loadCustomConnections(),
      isOld(publication) && loadPublications(),
      loadAccountUsage(anew),
    ]);
  });
  return knownConnectorSources();
}

/** Whoever decides what a chat may use has to know first which accounts this device's agents may use. */
export async function loadAccountUsage(anew: boolean): Promise<void> {
  const known = currentConnectorAccountUsageView()?.status;
  if (!anew && (known === "ready" || known === "legacy")) return;
  const scope = captureUsageScope(getCurrentLocalServerClient() ?? undefined, currentConnectorIdentityKey());
  if (scope) await loadConnectorAccountUsage(scope);
}

export type AgentConnectorSources = ConnectorFreshnessSources & {
  policies: readonly AgentConnectorPolicy[];
  policy: Snapshot;
};

export const loadAgentConnectorPolicies = (agentId: string): Promise<Snapshot> =>
  load(connectorPolicyResource(agentId), () => listAgentConnectorPolicies(agentId));

export const knownAgentConnectorPolicies = (agentId: string) =>
  (read(connectorPolicyResource(agentId))?.data ?? []) as readonly AgentConnectorPolicy[];

/** What is known now of one agent; nothing is asked for. */
export function knownAgentConnectorSources(agentId: string): AgentConnectorSources {
  const sources = knownConnectorSources();
  const policy = read(connectorPolicyResource(agentId));
  return {
    ...sources,
    policies: (policy?.data ?? []) as AgentConnectorPolicy[],
    policy,
    complete: sources.complete && policy?.status === "fresh",
    hasAnyData: sources.hasAnyData || policy?.data !== undefined,
  };
}

/** The same with what was decided for one agent. */
export async function loadConnectorPolicyFreshnessSources(agentId: string): Promise<AgentConnectorSources> {
  await Promise.all([loadChatConnectorAccountSources(), loadAgentConnectorPolicies(agentId)]);
  return knownAgentConnectorSources(agentId);
}
