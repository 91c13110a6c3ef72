import { connectorStatus } from "./account-state.ts";
import type { ConnectorAuthorizationIntent } from "./account-state.ts";
import type { ConnectedAccount } from "./launcher/authorizations.ts";
import type { ConnectorAccount, ConnectorProvider } from "./records.ts";

/** What the catalogue must show before an account counts as connected. */
export type ConnectorConfirmationTarget = {
  providerId: string;
  connectionId?: string;
  /** For a new account: all that there were before. */
  excludedConnectionIds?: readonly string[];
  /** A renewed account stays the one that it was. */
  accountExternalId?: string;
  /** It worked before, so only a newer credential shows that it was renewed. */
  requireStrictNewer?: boolean;
  baselineCredentialGeneration?: number | undefined;
  baselineUpdatedAt?: string | undefined;
  expectedCredentialGeneration?: number | undefined;
  expectedUpdatedAt?: string | undefined;
};

const nameOf = (id: string) => id.trim().toLowerCase();

/** Undefined when the account to renew isn't there any more. */
export function connectorCatalogConfirmationTargetForAuthorization(
  { id: providerId, connections }: Pick<ConnectorProvider, "id" | "connections">,
  intent: ConnectorAuthorizationIntent,
): ConnectorConfirmationTarget | undefined {
  if (intent.kind === "authorize") return { providerId, excludedConnectionIds: connections.map(({ id }) => id) };
  const account = connections.find(({ id }) => id === intent.connectionId);
  if (!account) return undefined;
  return {
    providerId,
    connectionId: account.id,
    accountExternalId: account.account_external_id,
    requireStrictNewer: connectorStatus(account) === "active",
    baselineCredentialGeneration: account.credential_generation,
    baselineUpdatedAt: account.updated_at,
  };
}

/** Once the cloud has named the account, only that one counts. */
export function connectorCatalogConfirmationTargetFromAuthorizationStatus(
  target: ConnectorConfirmationTarget,
  account: ConnectedAccount | undefined,
): ConnectorConfirmationTarget {
  const connectionId = account?.connection_id?.trim();
  if (!connectionId) return target;
  const { excludedConnectionIds: _excluded, ...rest } = target;
  return {
    ...rest,
    connectionId,
    expectedCredentialGeneration: account?.credential_generation,
    expectedUpdatedAt: account?.connection_updated_at,
  };
}

/** The account that the target waits for, if the catalogue shows it. */
export function connectorCatalogConfirmationConnection(
  target: ConnectorConfirmationTarget,
  providers: readonly ConnectorProvider[],
): ConnectorAccount | undefined {
  const provider = providers.find(({ id }) => nameOf(id) === nameOf(target.providerId));
  return provider?.connections.find((account) => {
    const isSamePerson = !target.accountExternalId || account.account_external_id === target.accountExternalId;
    if (connectorStatus(account) !== "active" || !isSamePerson) return false;
    if (target.connectionId === undefined) return !target.excludedConnectionIds?.includes(account.id);
    return (
      account.id === target.connectionId &&
      connectionIsStrictNewer(target, account) &&
      connectionReachedExpectedRevision(target, account)
    );
  });
}

export function connectionIsStrictNewer(target: ConnectorConfirmationTarget, account: ConnectorAccount): boolean {
  if (!target.requireStrictNewer) return true;
  const { baselineCredentialGeneration: before, baselineUpdatedAt: then = "" } = target;
  const { credential_generation: now, updated_at: changed = "" } = account;
  if (before !== undefined && now !== undefined) return now > before;
  return Date.parse(changed) > Date.parse(then);
}

export function connectionReachedExpectedRevision(
  { expectedCredentialGeneration: generation, expectedUpdatedAt: time = "" }: ConnectorConfirmationTarget,
  account: ConnectorAccount,
): boolean {
  if (generation !== undefined) return (account.credential_generation ?? -1) >= generation;
  return Number.isNaN(Date.parse(time)) || Date.parse(account.updated_at ?? "") >= Date.parse(time);
}
