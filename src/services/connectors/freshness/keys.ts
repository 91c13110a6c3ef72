import { trimEnd } from "#shared/trim-end.ts";

/** Whose data is kept, and under which name. */
export type ConnectorFreshnessIdentity = {
  /** Changes with every sign-in, also of the same account. */
  principalId: string;
  accountId: string;
  region: string;
  endpoint: string;
  clientType: string;
  capabilityFingerprint: string;
  deviceId?: string;
};

export type ConnectorFreshnessResource =
  | { kind: "catalog"; scopeKey?: string }
  | { kind: "audit" }
  | { kind: "custom"; customKind: string; scopeKey?: string }
  | { kind: "publication"; visibility: string }
  | { kind: "policy"; agentId: string; scopeKey?: string }
  | { kind: "override"; agentId: string; sessionId: string }
  | { kind: "authorization_launch"; providerId: string; connectionId?: string };

/** A part can't contain what separates the parts. */
const part = (value = "") => encodeURIComponent(value.trim());

export const connectorFreshnessIdentityKey = (identity: ConnectorFreshnessIdentity): string =>
  JSON.stringify([
    part(identity.principalId),
    part(identity.accountId),
    part(identity.region),
    part(trimEnd(identity.endpoint.trim(), "/")),
    identity.clientType,
    part(identity.capabilityFingerprint),
    part(identity.deviceId),
  ]);

export function connectorFreshnessResourceKey(resource: ConnectorFreshnessResource): string {
  const { kind } = resource;
  const scoped = (key: string, scope: string | undefined) => (scope === undefined ? key : `${key}:${part(scope)}`);
  if (kind === "catalog") return scoped(kind, resource.scopeKey);
  if (kind === "custom") return scoped(`${kind}:${resource.customKind}`, resource.scopeKey);
  if (kind === "publication") return `${kind}:${resource.visibility}`;
  if (kind === "override") return `${kind}:${part(resource.agentId)}:${part(resource.sessionId)}`;
  if (kind === "authorization_launch") return `${kind}:${part(resource.providerId)}:${part(resource.connectionId)}`;
  if (kind !== "policy") return kind;
  const { agentId, scopeKey } = resource;
  return scopeKey === undefined ? `${kind}:${part(agentId)}` : `${kind}:${scopeKey}:${part(agentId)}`;
}

/** The whole catalogue, by which connected accounts are confirmed, too. */
export const CONNECTOR_CATALOG_RESOURCE: ConnectorFreshnessResource = { kind: "catalog" };
export const CONNECTOR_CATALOG_CONFIRMATION_RESOURCE = CONNECTOR_CATALOG_RESOURCE;

/** All connections that the user has set up, and their offers to others. */
export const CONNECTOR_CUSTOM_RESOURCE: ConnectorFreshnessResource = { kind: "custom", customKind: "all" };
export const CONNECTOR_PUBLICATION_RESOURCE: ConnectorFreshnessResource = { kind: "publication", visibility: "own" };
export const connectorPolicyResource = (agentId: string): ConnectorFreshnessResource => ({ kind: "policy", agentId });
