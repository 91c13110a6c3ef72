import {
  connectorAccountPoolEnabled,
  connectorAccountUsageAllows,
  type ConnectorAccountUsageView,
} from "#src/services/connectors/account-usage.ts";
import { connectorCatalogConfirmationTargetForAuthorization } from "#src/services/connectors/confirmation-target.ts";
import { matchesGuideProvider } from "#src/services/connectors/guides/guide.ts";
import { isDeviceLocal } from "#src/services/connectors/policies/chat-rows.ts";
import {
  type ConnectorAccountRowState,
  type ConnectorAuthorizationIntent,
  type ConnectorProvider,
  deriveConnectorProviderAccountState,
} from "#src/services/connectors/index.ts";
import type { CatalogueSnapshot } from "#src/stores/connectors/catalogue.ts";

/** What the card itself may begin for a service. */
export function inCardAuthorization(provider: ConnectorProvider | undefined): ConnectorAuthorizationIntent | undefined {
  if (!provider || !["oauth", "web_session"].includes(provider.auth_type ?? "")) return undefined;
  if (provider.authorization_disabled || provider.authorization_available === false) return undefined;
  const { primaryAuthorization } = deriveConnectorProviderAccountState(provider);
  const isConfirmable =
    primaryAuthorization && connectorCatalogConfirmationTargetForAuthorization(provider, primaryAuthorization);
  return isConfirmable ? primaryAuthorization : undefined;
}

type ConnectorFact = {
  target: string;
  provider: ConnectorProvider | undefined;
  authorized: ConnectorAccountRowState[];
  /** The accounts that this device's agents may use. */
  open: ConnectorAccountRowState[];
};

export function connectorCardFacts(
  targets: readonly string[],
  catalog: Pick<CatalogueSnapshot, "status" | "data"> | undefined,
  usage: ConnectorAccountUsageView | undefined,
  /** Whether the agent may read the user's notes. Their device has no switch for each account. */
  mayReadNotes: boolean,
) {
  const isPool = connectorAccountPoolEnabled(usage);
  const rows = targets.map((target): ConnectorFact => {
    const provider = catalog?.data?.find((one) => matchesGuideProvider(one, target));
    const authorized = provider ? deriveConnectorProviderAccountState(provider).activeRows : [];
    const open = authorized.filter(({ connection }) =>
      provider && isDeviceLocal(provider)
        ? mayReadNotes
        : !isPool || connectorAccountUsageAllows(usage, connection.id, provider?.id ?? ""),
    );
    return { target, provider, authorized, open };
  });
  const startable =
    catalog?.status === "fresh"
      ? rows.filter(({ authorized, provider }) => !authorized.length && inCardAuthorization(provider))
      : [];
  return {
    rows,
    connected: new Set(rows.filter(({ open }) => open.length > 0).map(({ target }) => target)),
    canStart: new Set(startable.map(({ target }) => target)),
    confirmationPending: catalog?.status === "pending_confirmation",
  };
}
