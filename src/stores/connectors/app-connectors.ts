import { connectorStatus, deriveConnectorProviderAccountState } from "#src/services/connectors/account-state.ts";
import { connectorCatalogConfirmationTargetForAuthorization } from "#src/services/connectors/confirmation-target.ts";
import { CONNECTOR_CATALOG_RESOURCE } from "#src/services/connectors/freshness/keys.ts";
import { connectorFreshnessStore } from "#src/services/connectors/freshness/store.ts";
import type { ConnectorProvider } from "#src/services/connectors/records.ts";
import { unlessAborted } from "#shared/unless-aborted.ts";
import { loadConnectorCatalogue, type CatalogueSnapshot } from "./catalogue.ts";
import { connectAccount, useConnecting } from "./connecting.ts";
import { currentConnectorIdentityKey, currentConnectorWebFreshnessIdentity } from "./identity.ts";

/** How things stand with an outside service, as an app of the device sees it. */
export type AppConnectorStatus = "connected" | "needs_reauth" | "not_authorized" | "unknown";
export type AppConnectorStatuses = Record<string, AppConnectorStatus>;

const nameOf = (id: string) => id.trim().toLowerCase();
const find = (providers: readonly ConnectorProvider[] | undefined, id: string) =>
  providers?.find((provider) => nameOf(provider.id) === id);

export function appConnectorAuthorizationStatus(provider: ConnectorProvider | undefined): AppConnectorStatus {
  if (!provider) return "unknown";
  const { connected, rows } = deriveConnectorProviderAccountState(provider);
  if (connected) return "connected";
  const isBroken = rows.some(({ connection }) => ["expired", "error"].includes(connectorStatus(connection)));
  return isBroken ? "needs_reauth" : "not_authorized";
}

const statusesFrom = (providers: readonly ConnectorProvider[] | undefined, ids: readonly string[]) =>
  Object.fromEntries(ids.map((id) => [id, appConnectorAuthorizationStatus(find(providers, id))]));

const SHARED_MS = 5000;
type Reading = { identity: string; begun: number; providers: Promise<readonly ConnectorProvider[] | undefined> };
let shared: Reading | undefined;

const dataOf = (snapshot: CatalogueSnapshot | undefined) => (snapshot?.status === "fresh" ? snapshot.data : undefined);

/** One reading of the catalogue serves all apps that ask within a few seconds. */
export async function readAppConnectorStatuses(
  ids: readonly string[],
  { fresh = false }: { fresh?: boolean } = {},
): Promise<AppConnectorStatuses> {
  const identity = currentConnectorIdentityKey();
  const holds = shared?.identity === identity && performance.now() - shared.begun <= SHARED_MS;
  if (fresh || !holds || !shared) {
    const providers = loadConnectorCatalogue().then(dataOf, () => undefined);
    shared = { identity, begun: performance.now(), providers };
  }
  return statusesFrom(await shared.providers, ids);
}

/** Tells whenever the catalogue shows something new about the services that are watched. Reads nothing by itself. */
export function subscribeAppConnectorStatusChanges(
  watched: () => readonly string[],
  onStatuses: (statuses: AppConnectorStatuses) => void,
): () => void {
  return connectorFreshnessStore.subscribe(() => {
    const ids = watched();
    if (!ids.length || !currentConnectorIdentityKey()) return;
    const identity = currentConnectorWebFreshnessIdentity();
    const providers = dataOf(connectorFreshnessStore.read(identity, CONNECTOR_CATALOG_RESOURCE) as CatalogueSnapshot);
    if (providers) onStatuses(statusesFrom(providers, ids));
  });
}

export type AppConnectorStart =
  | { mode: "browser" }
  /** The user doesn't want it. */
  | { mode: "declined" }
  | { mode: "settings"; reason: "connector-unavailable" | "authorization-unavailable" | "authorization-failed" };

const noAnswer = () => undefined;
const reasonOf = (reason: unknown) => (reason instanceof Error ? reason : new Error(String(reason)));

/** Begins to connect an account for an app. "settings" means that only the user himself can go on, there. */
export async function openAppConnectorAuthorization(
  providerId: string,
  signal: AbortSignal,
  /** Asks the user, by the service's name. An app alone opens no page and connects nothing. */
  agrees: (service: string) => Promise<boolean>,
): Promise<AppConnectorStart> {
  const catalogue = await unlessAborted(loadConnectorCatalogue().catch(noAnswer), signal, reasonOf);
  const provider = dataOf(catalogue)?.find(({ id }) => nameOf(id) === providerId);
  if (!provider) return { mode: "settings", reason: "connector-unavailable" };
  const { auth_type, authorization_disabled, authorization_available, unified_state } = provider;
  const isClosed =
    auth_type === "device_local" ||
    authorization_disabled === true ||
    authorization_available === false ||
    unified_state === "external_blocked";
  const { primaryAuthorization: intent } = deriveConnectorProviderAccountState(provider);
  if (isClosed || !intent || !connectorCatalogConfirmationTargetForAuthorization(provider, intent))
    return { mode: "settings", reason: "authorization-unavailable" };
  if (!(await unlessAborted(agrees(provider.name), signal, reasonOf))) return { mode: "declined" };
  connectAccount(provider, intent);
  return (await hasBegun(provider.id, signal))
    ? { mode: "browser" }
    : { mode: "settings", reason: "authorization-failed" };
}

/** Settles as soon as the page of the service is open, or can't be opened. */
function hasBegun(id: string, signal: AbortSignal): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const look = () => {
    const step = useConnecting.getState().services[id]?.step;
    if (step !== "opening") resolve(step !== "failed");
  };
  const off = useConnecting.subscribe(look);
  look();
  return unlessAborted(promise, signal, reasonOf).finally(off);
}
