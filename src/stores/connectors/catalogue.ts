import { useEffect, useSyncExternalStore } from "react";
import { listConnectors } from "#src/services/connectors/cloud-api.ts";
import { CONNECTOR_CATALOG_RESOURCE } from "#src/services/connectors/freshness/keys.ts";
import { fitting } from "#src/services/connectors/freshness/limits.ts";
import {
  connectorFreshnessStore,
  type ConnectorFreshnessSnapshot,
  loadConnectorFreshResource,
} from "#src/services/connectors/freshness/store.ts";
import type { ConnectorProvider } from "#src/services/connectors/records.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { connectorConfirmationManager } from "./confirmation.ts";
import { currentConnectorIdentityKey, currentConnectorWebFreshnessIdentity } from "./identity.ts";
import "./notes-on-device.ts";

export type CatalogueSnapshot = Omit<ConnectorFreshnessSnapshot, "data"> & { data?: readonly ConnectorProvider[] };

const read = (): CatalogueSnapshot | undefined =>
  currentConnectorIdentityKey()
    ? (connectorFreshnessStore.read(
        currentConnectorWebFreshnessIdentity(),
        CONNECTOR_CATALOG_RESOURCE,
      ) as CatalogueSnapshot)
    : undefined;

/** Reads the whole catalogue anew: the services with accounts first, and no more than may be kept. */
export async function loadConnectorCatalogue(): Promise<CatalogueSnapshot | undefined> {
  const load = async () => {
    const providers = fitting(await listConnectors());
    connectorConfirmationManager.observeCatalog(providers);
    return providers;
  };
  await loadConnectorFreshResource(currentConnectorWebFreshnessIdentity(), CONNECTOR_CATALOG_RESOURCE, load);
  return read();
}

/**
 * The catalogue as far as it is known; whoever looks makes it fresh. Accounts also come and go elsewhere: on another
 * computer, or in a browser that was still open when this page was loaded.
 */
export function useConnectorCatalogue(): CatalogueSnapshot | undefined {
  const version = useSyncExternalStore(connectorFreshnessStore.subscribe, connectorFreshnessStore.getVersion);
  const identityKey = currentConnectorIdentityKey();
  useEffect(() => {
    if (!identityKey) return undefined;
    const refresh = () => void loadConnectorCatalogue();
    if (read()?.status !== "fresh") refresh();
    return onFocus(refresh);
  }, [identityKey]);
  return version >= 0 ? read() : undefined;
}
